import { buildNodeHit, hitContext, withKnownTitles, type HitContext } from "#access";
import type { RelatedNode } from "#memory-tools";
import { isNameable } from "#recall";
import type { EdgeRecord } from "#store";
import { implement } from "../implementation.ts";
import { readerOf } from "./reader.ts";

export const getNodeImpl = implement("get_node", (input, context) => {
  const reader = hitContext(readerOf(context), input.purpose, input.includeCurrentSession);
  const node = reader.store.graph.getNode(input.nodeId);
  const admission = node && buildNodeHit(reader, node);
  // What the caller may not see is answered like what doesn't exist.
  if (!admission?.allowed) return { found: false, node: null, related: [] };
  return {
    found: true,
    node: withKnownTitles(reader, [admission.hit])[0]!,
    related: relatedTo(reader, input.nodeId, input.limit),
  };
});

/** The newest relations that the reader may see, with the node at their other end. */
function relatedTo(reader: HitContext, nodeId: string, limit: number): RelatedNode[] {
  const related: RelatedNode[] = [];
  for (const edge of reader.store.graph.listEdges(nodeId)) {
    if (related.length === limit) break;
    const other = isReadable(reader, edge) && neighbour(reader, edge, nodeId);
    if (other) related.push(other);
  }
  return related;
}

function isReadable({ external }: HitContext, { callPolicy }: EdgeRecord): boolean {
  return callPolicy === "normal" || (callPolicy === "soft_only" && !external);
}

function neighbour(reader: HitContext, edge: EdgeRecord, nodeId: string): RelatedNode | null {
  const direction = edge.fromNodeId === nodeId ? "out" : "in";
  const otherId = direction === "out" ? edge.toNodeId : edge.fromNodeId;
  const other = reader.store.graph.getNode(otherId);
  if (!other || !isNameable(other, reader)) return null;
  const { name, assetClass, kind } = other;
  const { edgeId, relation } = edge;
  const needsGate = reader.external === true || assetClass === "nav";
  if (needsGate && !buildNodeHit(reader, other).allowed) return null;
  return { nodeId: otherId, edgeId, name, assetClass, kind, relation, direction };
}
