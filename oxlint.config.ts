/*
 * Derives the import rules of the folders from `imports` in package.json. Its entries become
 * rooms, and each room is banned from the doors of the rooms listed after it, so moving an entry
 * there changes who may import whom. `layer` joins these bans with those of the parent folder and
 * writes them as overrides, which the config adds to the general rules.
 */
import { readdirSync } from "node:fs";
import { posix } from "node:path";
import { defineConfig, type OxlintOverride } from "oxlint";
import manifest from "./package.json" with { type: "json" };

type Room = { door: string; folder: string };
type Ban = { regex: string; message: string };

/** The rooms in their order, as `imports` in package.json lists them. */
const rooms: Room[] = Object.entries(manifest.imports)
  .filter(([, file]) => file.endsWith("/index.ts"))
  .flatMap(([door, file]) => {
    // Normalizing drops a leading "./", so "./host/views/index.ts" gives "host/views", the form
    // that the prefix checks and file patterns below expect.
    const folder = posix.dirname(posix.normalize(file));
    // A door with a star stands for every entry of its parent folder, so a new folder there
    // becomes a room without a change here.
    if (!door.endsWith("*")) return [{ door, folder }];
    return readdirSync(posix.join(import.meta.dirname, posix.dirname(folder))).map((name) => ({
      door: door.replace("*", name),
      folder: folder.replace("*", name),
    }));
  });

/**
 * The slash keeps a folder such as "host/agents-old" from counting as part of "host/agents".
 */
const within = (folder: string) => rooms.filter((room) => room.folder.startsWith(`${folder}/`));
/**
 * Doors "#a" and "#b" give `^(#a|#b)(/|$)`, which matches "#a" and "#a/x" but not "#ab". An empty
 * list has to give no ban, since its pattern would still match some paths.
 */
const banDoors = (banned: Room[], message: string): Ban[] =>
  banned.length > 0
    ? [{ regex: `^(${banned.map(({ door }) => door).join("|")})(/|$)`, message }]
    : [];

/** What a room may not import, by the folder that it lies in. */
const bansByFolder: Record<string, Ban[]> = {
  common: [{ regex: "^node:", message: "common/ also runs in the window." }],
  "host/agents": banDoors(within("host/agents"), "What two agents need lies in sessions."),
  window: [
    ...banDoors(within("host"), "The window reaches the host over HTTP and the bridge."),
    { regex: "^node:", message: "The window runs in a browser." },
  ],
  "window/features": banDoors(within("window/features"), "Features meet only in window/app."),
};

/** The bans hold for a folder; relative ways out of it are banned at each depth of its files. */
function layer(folder: string, below: Room[]): OxlintOverride[] {
  const bans = [
    ...Object.entries(bansByFolder).flatMap(([parent, list]) =>
      folder.startsWith(`${parent}/`) ? list : [],
    ),
    ...banDoors(
      below,
      "This room stands below: state what you need as a type and have it handed in.",
    ),
  ];
  const noTestHelpers = { regex: "^#test/", message: "Only tests import from test/." };
  // A pattern can't know how deep the importing file lies, so each depth from 0 to 3 gets
  // overrides of its own.
  return [0, 1, 2, 3].flatMap((depth) => {
    // One folder deep, "../x.ts" still lies in the room and "../../x.ts" leaves it, so the pattern
    // there asks for two steps up.
    const wayOut = {
      regex: `^${"\\.\\./".repeat(depth + 1)}`,
      message: "Import another room through its door.",
    };
    const override = (name: string, patterns: Ban[]): OxlintOverride => ({
      files: [`${folder}/${"*/".repeat(depth)}${name}.{ts,tsx}`],
      rules: { "no-restricted-imports": ["error", { patterns }] },
    });
    // The override for tests must come second: a test file matches both, and the later setting of
    // a rule replaces the earlier one. That is how tests keep the other bans but may import from
    // `#test/`.
    return [override("*", [...bans, wayOut, noTestHelpers]), override("*.test", [...bans, wayOut])];
  });
}

/**
 * The first room has all others below it and the last has none. `window/app` is given no rooms
 * below, so just the bans of `window` and the relative ways out are added for it.
 */
const layers = [
  ...rooms.flatMap(({ folder }, index) => layer(folder, rooms.slice(index + 1))),
  ...layer("window/app", []),
];

export default defineConfig({
  plugins: ["typescript", "unicorn", "oxc", "import", "react", "vitest"],
  options: { typeAware: true, typeCheck: true, denyWarnings: true },
  categories: { correctness: "error", suspicious: "error" },
  ignorePatterns: ["dist", "node_modules"],
  rules: {
    "import/no-cycle": "error",
    "import/no-unassigned-import": "off",
    "react/forbid-elements": [
      "error",
      {
        forbid: [
          { element: "form", message: "Use Form, which Escape cancels before its page closes." },
        ],
      },
    ],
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
