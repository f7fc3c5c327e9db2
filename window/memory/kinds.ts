import type { GraphNode } from "#api";
import type { Dimension } from "#window/ui";

type Kinds = Pick<GraphNode, "assetClass" | "kind" | "displayFamily">;

/** The colour of each kind of knowledge and of cognition. */
const KNOWLEDGE_DIM: Record<string, Dimension> = { concept: 0, claim: 1, method: 2, framework: 3 };
const COGNITION_DIM: Record<string, Dimension> = {
  opinion: 0,
  hypothesis: 1,
  question: 1,
  preference: 2,
  insight: 3,
  reflection: 3,
};

export type EngineKind = "knowledge" | "cognition" | "topic" | "entity";

/** The shape in which a node is drawn, on the canvas and in every dot beside its name. */
export function engineKindOf({ assetClass, kind, displayFamily }: Kinds): EngineKind {
  if (displayFamily === "opinion" || assetClass === "cognition" || kind in COGNITION_DIM)
    return "cognition";
  if (assetClass === "nav") return "topic";
  return assetClass === "entity" ? "entity" : "knowledge";
}

/** The colour in which a node is drawn. */
export function dimOf({ assetClass, kind }: Pick<Kinds, "assetClass" | "kind">): Dimension {
  return COGNITION_DIM[kind] ?? ((assetClass === "knowledge" && KNOWLEDGE_DIM[kind]) || 0);
}
