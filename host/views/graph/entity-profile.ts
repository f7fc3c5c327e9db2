import type { EntityProfile } from "#api";
import type { MemoryEventRecord, NodeRecord, SqliteStoreImpl } from "#store";
import { isContent, calendarTime, isMyCognition } from "#vocabulary";
import { toGraphNode } from "../graph-items.ts";
import { memoryAnchors } from "../node-names.ts";
import { timelineItems } from "../timeline/items.ts";
import { entityRoles, liveContributions } from "./associations.ts";
import type { LaidView } from "./laid-view.ts";
import { nodeDetail } from "./node-detail.ts";
import { newestFirst, shown } from "./shown.ts";

/** What is known of a person or a thing, what the user thinks of it, and what happened with it. */
export function entityProfile(
  store: SqliteStoreImpl,
  entity: NodeRecord,
  relationsView: LaidView,
): EntityProfile {
  const detail = nodeDetail(store, entity, relationsView);
  const items = timelineItems(store);
  return {
    entity: { ...detail, clusterId: null, depth: 0 },
    ...saidOf(store, entity),
    memories: ownEventsWith(store, entity.nodeId).map(items.plain),
    relations: detail.neighbors,
    otherEvents: store.memory.bySubject(entity.nodeId, 200).map(items.plain),
  };
}

/** The index tells where the entity was ever named; the corrected claims tell whether it still is. */
function saidOf(store: SqliteStoreImpl, entity: NodeRecord) {
  const said: Pick<EntityProfile, "knowledge" | "cognitions"> = { knowledge: [], cognitions: [] };
  if (!shown(entity)) return said;
  const nodeIds = store.contributions.memoryIdsReferringTo("node", entity.nodeId);
  const liveOf = liveContributions(store, nodeIds);
  for (const node of newestFirst(store.graph.getNodes(nodeIds).values())) {
    const claims = liveOf(node.nodeId).map(({ assertion }) => assertion);
    if (!shown(node) || !isContent(node) || !entityRoles(claims).has(entity.nodeId)) continue;
    said[claims.some(isMyCognition) ? "cognitions" : "knowledge"].push(toGraphNode(node, [], null));
  }
  return said;
}

const isBound = ({ timeStatus }: MemoryEventRecord) => Number(timeStatus === "bound");

const timeOf = (event: MemoryEventRecord) =>
  calendarTime((isBound(event) ? event.occurredAt : event.capturedAt) ?? "") ?? -Infinity;

/** Those on the timeline, newest first, and then those without a sure time, last captured first. */
function ownEventsWith(store: SqliteStoreImpl, entityId: string): MemoryEventRecord[] {
  const eventIds = store.contributions.memoryIdsReferringTo("event", entityId);
  return store.memory
    .ownPointsAmong(eventIds)
    .filter((event) => memoryAnchors(event).includes(entityId))
    .toSorted((a, b) => isBound(b) - isBound(a) || timeOf(b) - timeOf(a));
}
