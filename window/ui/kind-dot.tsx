import { classes } from "./classes.ts";

/** One of the four colours that tell dimensions apart. */
export type Dimension = 0 | 1 | 2 | 3;

type Kind = "knowledge" | "cognition" | "entity" | "memory" | "source";
type EntityKind = "person" | "org" | "project" | "concept";
type OpinionState = "self" | "other" | "unassigned";

const dims = ["text-dim-0", "text-dim-1", "text-dim-2", "text-dim-3"];
const entityDims: Record<EntityKind, Dimension> = { person: 0, org: 1, project: 2, concept: 3 };
const rings: Record<OpinionState, string> = {
  self: "",
  other: "border-dashed opacity-75",
  unassigned: "border-dashed opacity-40",
};

interface KindDotProps {
  kind: Kind;
  dim?: Dimension;
  size?: number;
  entityKind?: EntityKind | undefined;
  opinionState?: OpinionState;
  className?: string;
}

/** A thing's kind by its shape, and its dimension by its colour. */
export function KindDot({
  kind,
  dim = 0,
  size = kind === "memory" ? 4 : 7,
  entityKind,
  opinionState = "self",
  className,
}: KindDotProps) {
  const shape = "inline-flex shrink-0 items-center justify-center rounded-full";
  const ring = `${shape} border-[1.4px] border-current`;
  const solid = `${shape} bg-current`;
  const looks: Record<Kind, string> = {
    cognition: classes(ring, dims[dim], rings[opinionState]),
    entity: classes(ring, entityKind ? dims[entityDims[entityKind]] : "text-accent-strong"),
    memory: `${solid} text-ink/60 motion-safe:animate-breathe`,
    source: `${solid} text-accent-strong`,
    knowledge: classes(solid, dims[dim]),
  };
  const centre = size * 0.3;
  return (
    <span
      aria-hidden
      className={classes(looks[kind], className)}
      style={{ width: size, height: size }}
    >
      {kind === "cognition" && (
        <span className="rounded-full bg-current" style={{ width: centre, height: centre }} />
      )}
    </span>
  );
}
