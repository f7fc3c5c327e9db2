import type { GraphEdge, NodeDetail } from "#api";

/** A relation as one of its two nodes sees it. */
export type Relation = NodeDetail["neighbors"][number];

export interface RelatedRow {
  key: string;
  type: "node" | "event";
  id: string;
  name: string;
  /** Of an entity only. */
  entityKind?: string | undefined;
  /** The relation by which the row is listed, if it is. */
  via?: Relation;
}

type Relatives = Pick<
  NodeDetail,
  "neighbors" | "topicMembers" | "relatedEntities" | "relatedEvents"
>;

/** One row for each relation, then one for each member, entity and event that is not listed yet. */
export function relatedOf({
  neighbors,
  topicMembers,
  relatedEntities,
  relatedEvents,
}: Relatives): RelatedRow[] {
  const entityKinds = new Map(relatedEntities.map(({ nodeId, kind }) => [nodeId, kind]));
  const rows = neighbors.map((via): RelatedRow => ({
    key: via.edgeId || `${via.nodeId}:${via.relation}:${via.direction}`,
    type: "node",
    id: via.nodeId,
    name: via.name,
    entityKind: entityKinds.get(via.nodeId) ?? (via.assetClass === "entity" ? "entity" : undefined),
    via,
  }));
  const listed = new Set(rows.map(({ id }) => `node:${id}`));
  function add(type: RelatedRow["type"], id: string, name: string): void {
    const key = `${type}:${id}`;
    if (!listed.has(key))
      rows.push({
        key,
        type,
        id,
        name,
        entityKind: type === "node" ? entityKinds.get(id) : undefined,
      });
    listed.add(key);
  }
  for (const { kind, id, name } of topicMembers) if (kind === "node") add(kind, id, name);
  for (const { nodeId, name } of relatedEntities) add("node", nodeId, name);
  for (const { eventId, title } of relatedEvents) add("event", eventId, title);
  for (const { kind, id, name } of topicMembers) if (kind === "event") add(kind, id, name);
  return rows;
}

/** The id of a node's relation among the loaded edges. A membership is drawn as an edge of its own, from the topic to the member. */
export function drawnEdgeId(nodeId: string, via: Relation, edges: Iterable<GraphEdge>): string {
  if (via.relation !== "member_of_cluster") return via.edgeId;
  const [topicId, memberId] = via.direction === "in" ? [nodeId, via.nodeId] : [via.nodeId, nodeId];
  const drawn = Iterator.from(edges).find(
    ({ family, fromNodeId, toNodeId }) =>
      family === "parent" && fromNodeId === topicId && toNodeId === memberId,
  );
  return (drawn ?? via).edgeId;
}
