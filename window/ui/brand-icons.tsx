import { Cpu } from "lucide-react";
import { classes } from "./classes.ts";
import { FigureMark } from "./mascot/figure-mark.tsx";

interface Mark {
  initials: string;
  tint: string;
}

const tints = [
  "bg-dim-0/18 text-dim-0-ink",
  "bg-dim-1/18 text-dim-1-ink",
  "bg-dim-2/18 text-dim-2-ink",
  "bg-dim-3/18 text-dim-3-ink",
] as const;

const agents: Record<string, Mark> = {
  claude: { initials: "C", tint: tints[1] },
  codex: { initials: "Cx", tint: tints[3] },
};

const kimi: Mark = { initials: "K", tint: tints[2] };
const zhipu: Mark = { initials: "Z", tint: tints[0] };
const miniMax: Mark = { initials: "M", tint: tints[1] };
const vendors: Record<string, Mark> = {
  anthropic: { initials: "A", tint: tints[1] },
  openai: { initials: "O", tint: tints[3] },
  deepseek: { initials: "D", tint: tints[0] },
  google: { initials: "G", tint: tints[0] },
  dashscope: { initials: "Q", tint: tints[2] },
  xai: { initials: "x", tint: "bg-ink/12 text-ink" },
  "moonshotai-cn": kimi,
  moonshotai: kimi,
  "zai-coding-cn": zhipu,
  zai: zhipu,
  "minimax-cn": miniMax,
  minimax: miniMax,
};

function Initials({ mark, size, radius }: { mark: Mark; size: number; radius: number }) {
  return (
    <span
      aria-hidden
      className={classes(
        "inline-flex shrink-0 items-center justify-center leading-none font-semibold select-none",
        mark.tint,
      )}
      style={{ width: size, height: size, borderRadius: radius, fontSize: size * 0.5 }}
    >
      {mark.initials}
    </span>
  );
}

interface AgentIconProps {
  provider: string;
  size?: number;
  className?: string;
}

/** An agent's mark; one that is not known shows the program's own. */
export function AgentIcon({ provider, size = 18, className }: AgentIconProps) {
  const radius = Math.round(size / 4);
  const mark = agents[provider];
  if (mark)
    return (
      <Initials
        mark={{ ...mark, tint: classes(mark.tint, className) }}
        size={size}
        radius={radius}
      />
    );
  return (
    <span
      aria-hidden
      className={classes(
        "inline-flex shrink-0 items-center justify-center bg-accent/18",
        className,
      )}
      style={{ width: size, height: size, borderRadius: radius }}
    >
      <FigureMark height={Math.round(size * 0.76)} />
    </span>
  );
}

const agentBrands: Record<string, string> = {
  claude: "claude",
  codex: "codex",
  kestrilon: "kestrilon",
};

/** The mark of a model's vendor. */
export function ModelBrandIcon({ brand, size = 20 }: { brand: string; size?: number }) {
  const agent = agentBrands[brand];
  if (agent) return <AgentIcon provider={agent} size={size} />;
  const mark = vendors[brand];
  if (mark) return <Initials mark={mark} size={size} radius={5} />;
  return <Cpu size={size} strokeWidth={1.6} aria-hidden className="shrink-0 text-ink/45" />;
}

/** Whose model the maker's relay passes on. */
export function hostedModelBrand(id: string): string {
  if (id.startsWith("kestrilon/deepseek-")) return "deepseek";
  return id.startsWith("kestrilon/gpt-") ? "openai" : "kestrilon";
}
