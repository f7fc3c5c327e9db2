import type { GraphEdge, GraphOverviewNode } from "#api";
import { dimOf, engineKindOf } from "#window/memory";
import type { Dimension } from "#window/ui";
import type { EngineLink } from "../engine/items.ts";

/** The depth of a node that is in no cluster. */
export const ORPHAN_DEPTH = 99;
/** The relations that are drawn as references, with an arrow. */
const COG_RELATIONS = new Set([
  "supports",
  "contradicts",
  "updates",
  "supersedes",
  "evidence_for",
  "derived_from",
]);

export const depthOf = ({ clusterId, depth }: GraphOverviewNode) =>
  clusterId === null ? ORPHAN_DEPTH : depth;

export function linkKind({ family, relation }: GraphEdge): EngineLink["kind"] {
  if (family === "attention" || family === "discovery") return family;
  if (family === "parent" || family === "aggregate" || relation === "member_of_cluster")
    return "hierarchy";
  return family === "citation" || family === "provenance" || COG_RELATIONS.has(relation)
    ? "reference"
    : "ent";
}

/** An angle from 0 to 2π, hashed from an id. */
export function stableAngle(id: string): number {
  let hash = 2166136261;
  for (const character of id) hash = Math.imul(hash ^ character.charCodeAt(0), 16777619);
  return ((hash >>> 0) / 2 ** 32) * 2 * Math.PI;
}

interface Parent {
  node: GraphOverviewNode;
  isStructural: boolean;
}

function isBetter(a: Parent, b: Parent): boolean {
  if (a.isStructural !== b.isStructural) return a.isStructural;
  return a.node.depth === b.node.depth
    ? a.node.nodeId < b.node.nodeId
    : a.node.depth > b.node.depth;
}

/** Each node's parent: a shallower neighbour in its cluster, by a link of the hierarchy if it has one, and the nearest. */
export function parentMap(
  byId: Map<string, GraphOverviewNode>,
  edges: GraphEdge[],
): Map<string, string> {
  const parents = new Map<string, Parent>();
  for (const edge of edges) {
    const kind = linkKind(edge);
    const [from, to] = [byId.get(edge.fromNodeId)!, byId.get(edge.toNodeId)!];
    if (edge.candidate || kind === "discovery" || kind === "attention") continue;
    if (from.clusterId !== to.clusterId || depthOf(from) === depthOf(to)) continue;
    const [node, child] = from.depth < to.depth ? [from, to] : [to, from];
    const parent = { node, isStructural: kind === "hierarchy" };
    const known = parents.get(child.nodeId);
    if (!known || isBetter(parent, known)) parents.set(child.nodeId, parent);
  }
  return new Map(parents.entries().map(([id, { node }]) => [id, node.nodeId]));
}

/** A topic takes the colour that most of the members below it have. One without members takes it from its id. */
export function topicDims(
  nodes: GraphOverviewNode[],
  parentOf: Map<string, string>,
): Map<string, Dimension> {
  const topics = nodes.filter((node) => engineKindOf(node) === "topic");
  const counts = new Map(topics.map(({ nodeId }) => [nodeId, [0, 0, 0, 0]]));
  for (const node of nodes) {
    const kind = engineKindOf(node);
    if (kind !== "knowledge" && kind !== "cognition") continue;
    // A parent is always shallower than its child, so the way up ends.
    for (let id = parentOf.get(node.nodeId); id; id = parentOf.get(id)) {
      const count = counts.get(id);
      if (count) count[dimOf(node)]!++;
    }
  }
  return new Map(
    counts.entries().map(([id, count]) => {
      const most = Math.max(...count);
      return [
        id,
        (most ? count.indexOf(most) : Math.floor(stableAngle(id) / (Math.PI / 2)) % 4) as Dimension,
      ];
    }),
  );
}
