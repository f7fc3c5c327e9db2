import type { GraphNode } from "#api";
import type { EngineKind } from "#window/memory";
import type { Dimension } from "#window/ui";
import type { Vector } from "../layout/directions.ts";

/** The radius of a node of each level, in layout units, unless it has its own. */
export const LVR = [12, 9, 5.5, 4.2] as const;

export interface EngineNode {
  id: string;
  name: string;
  kind: EngineKind;
  entityKind?: string;
  opinionState?: GraphNode["opinionState"];
  dim: Dimension;
  /** Heat, from 0 to 1: hotter nodes win the places for names. */
  m: number;
  /** Level, from 0 (a top-level topic) to 3. */
  lv: number;
  radius?: number;
  leaf: boolean;
  ring?: boolean;
  parentId?: string | undefined;
  /** A subtitle under the name. */
  compositionLabel?: string | undefined;
  P: Vector;
}

export interface EngineLink {
  from: string;
  to: string;
  kind: "hierarchy" | "reference" | "ent" | "discovery" | "attention";
  /** Only a link with an edge can be hovered and selected. */
  edgeId?: string;
  directed?: boolean;
  negative?: boolean;
}

export const linkKey = (from: string, to: string) => `${from}|${to}`;
