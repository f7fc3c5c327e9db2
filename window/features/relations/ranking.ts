import type { GraphEdge, GraphNode } from "#api";
import { EntityKind, isOneOf } from "#vocabulary";

/** How long ago an entity came up last. */
export type Band = "month" | "quarter" | "halfYear" | "older" | "unknown";

/** The discs of the map: the most days that each stands for, and its radius in map units. */
export const RELATION_RINGS = [
  { band: "month", days: 30, radius: 150 },
  { band: "quarter", days: 90, radius: 228 },
  { band: "halfYear", days: 180, radius: 300 },
] as const;

const DAY_MS = 86_400_000;

export interface RelationEntity {
  id: string;
  name: string;
  kind: EntityKind;
  band: Band;
  /** Days since the last mention; null when that has no time. */
  age: number | null;
  /** How often it was mentioned. */
  count: number;
  lastAt: string | null;
  family: boolean;
}

type EntityNode = Pick<GraphNode, "nodeId" | "assetClass" | "kind" | "name" | "attention">;

const byText = (a: string, b: string) => Number(a > b) - Number(a < b);

function bandOf(age: number | null): Band {
  if (age === null) return "unknown";
  return RELATION_RINGS.find(({ days }) => age <= days)?.band ?? "older";
}

/** The entities around the user: the most mentioned first, then the most recent. */
export function relationEntities(nodes: EntityNode[], now: number): RelationEntity[] {
  return nodes
    .flatMap(({ nodeId: id, assetClass, kind, name, attention }): RelationEntity[] => {
      if (assetClass !== "entity" || id === "self" || !isOneOf(EntityKind, kind)) return [];
      const { mentionCount: count = 0, isFamily: family = false, lastMentionAt } = attention ?? {};
      const time = Date.parse(lastMentionAt ?? "");
      const age = Number.isNaN(time) ? null : Math.max(0, (now - time) / DAY_MS);
      const lastAt = age === null ? null : lastMentionAt!;
      return [{ id, name, kind, band: bandOf(age), age, count, lastAt, family }];
    })
    .toSorted(
      (a, b) => b.count - a.count || byText(b.lastAt ?? "", a.lastAt ?? "") || byText(a.id, b.id),
    );
}

type Relation = Pick<GraphEdge, "fromNodeId" | "toNodeId" | "family" | "candidate" | "inferred">;

/** The entities that records state to be related to this one, of those whose ids are given. */
export function confirmedNeighbors(
  id: string,
  edges: Relation[],
  ids: ReadonlySet<string>,
): Set<string> {
  const neighbors = new Set<string>();
  for (const { fromNodeId, toNodeId, family, candidate, inferred } of edges) {
    if (family !== "objective" || candidate || inferred) continue;
    if (fromNodeId === id) neighbors.add(toNodeId);
    if (toNodeId === id) neighbors.add(fromNodeId);
  }
  neighbors.delete(id);
  return neighbors.intersection(ids);
}
