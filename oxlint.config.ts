import { defineConfig, type OxlintOverride } from "oxlint";

// The rooms in their order: each imports only from rooms above it, and only through its door.
const common = [
  "text",
  "language",
  "catalogue",
  "vocabulary",
  "model-results",
  "memory-tools",
  "api",
  "harness",
];
const host = [
  "configuration",
  "store",
  "memory",
  "reading",
  "publishing",
  "managing",
  "engine",
  "records",
  "extraction",
  "dictionary",
  "intake",
  "recall",
  "topics",
  "tools",
  "views",
  "server",
  "models",
  "sessions",
  "agents",
  "platform",
  "desktop",
];
const window = ["lib", "ui", "markdown", "canvas", "features", "app"];
const features = [
  "conversation",
  "workspace",
  "graph",
  "relations",
  "timeline",
  "dictionary",
  "record",
  "files",
  "gallery",
  "settings",
  "onboarding",
  "states",
];

type Ban = { regex: string; message: string };
const any = (names: string[]) => `(${names.join("|")})(/|$)`;
const past = "Import another room through its door.";
const below = "This room stands below: state what you need as a type and let it be handed in.";

/** The bans hold for a folder; relative ways out of it are banned at each depth of its files. */
function layer(folder: string, bans: Ban[]): OxlintOverride[] {
  return [0, 1, 2, 3].map((depth) => ({
    files: [`${folder}/${"*/".repeat(depth)}*.{ts,tsx}`],
    rules: {
      "no-restricted-imports": [
        "error",
        { patterns: [...bans, { regex: `^${"\\.\\./".repeat(depth + 1)}`, message: past }] },
      ],
    },
  }));
}

const all = [...common, ...host];
const layers = [
  ...all.flatMap((room, index) =>
    layer(`${index < common.length ? "common" : "host"}/${room}`, [
      ...(index + 1 < all.length
        ? [{ regex: `^#${any(all.slice(index + 1))}`, message: below }]
        : []),
      { regex: "^#window/", message: "The window is not the host's to import." },
      ...(index < common.length
        ? [{ regex: "^node:", message: "common/ also runs in the window." }]
        : []),
    ]),
  ),
  ...window.flatMap((room, index) =>
    layer(`window/${room}`, [
      { regex: `^#${any(host)}`, message: "The window reaches the host over HTTP and the bridge." },
      { regex: "^node:", message: "The window runs in a browser." },
      ...(index + 1 < window.length
        ? [{ regex: `^#window/${any(window.slice(index + 1))}`, message: below }]
        : []),
    ]),
  ),
  ...features.flatMap((feature) =>
    layer(`window/features/${feature}`, [
      { regex: `^#${any(host)}`, message: "The window reaches the host over HTTP and the bridge." },
      { regex: "^node:", message: "The window runs in a browser." },
      { regex: "^#window/(features|app)(/|$)", message: "Features meet only in window/app." },
    ]),
  ),
];

export default defineConfig({
  plugins: ["typescript", "unicorn", "oxc", "import", "react", "vitest"],
  options: { typeAware: true, typeCheck: true, denyWarnings: true },
  categories: { correctness: "error", suspicious: "error" },
  ignorePatterns: ["dist", "node_modules"],
  rules: {
    "import/no-cycle": "error",
    "import/no-unassigned-import": "off",
    // A default says that every other kind, a new one too, is treated alike; assertNever refuses it.
    "typescript/switch-exhaustiveness-check": [
      "error",
      { considerDefaultExhaustiveForUnions: true },
    ],
    "typescript/no-misused-promises": "error",
    "typescript/no-floating-promises": "error",
    "typescript/no-unsafe-type-assertion": "off",
    "no-shadow": "off",
    "react/react-in-jsx-scope": "off",
  },
  overrides: layers,
});
