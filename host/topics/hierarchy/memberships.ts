import { DEFAULT_SCOPE, type ChangeAccumulator } from "#memory";
import { newId, type OperationSnapshot, type SqliteStoreImpl } from "#store";
import {
  insertConfirmedContribution,
  insertGrowthContribution,
  type StructureAudit,
} from "../growth-write.ts";
import { retireContributions } from "../reject-inference.ts";

// A node belongs to a topic by an edge from the node to the topic. Events stand only in the topic's state.

function membership(childId: string, parentId: string) {
  const relation = "member_of_cluster" as const;
  return { fromNodeId: childId, toNodeId: parentId, relation, scope: DEFAULT_SCOPE, weight: 1 };
}

function membershipsOf(store: SqliteStoreImpl, childId: string) {
  return store.graph.listActiveFrom(childId, "member_of_cluster");
}

/** Whether a node is or ever was a member of a topic. */
export function hasBeenMember(store: SqliteStoreImpl, childId: string, parentId: string): boolean {
  const edgeId = store.graph.edgeIdFor(membership(childId, parentId));
  return store.contributions.listByMemory("edge", edgeId).length > 0;
}

/** Puts a node into a topic on the program's account, and takes it out of every other. */
export function insertMembership(
  store: SqliteStoreImpl,
  childId: string,
  parentId: string,
  audit: StructureAudit,
  changes: ChangeAccumulator,
): void {
  if (leaveOtherTopics(store, childId, parentId, changes, audit.createdAt)) return;
  const edge = membership(childId, parentId);
  insertGrowthContribution(store, "edge", store.graph.edgeIdFor(edge), edge, audit, changes);
}

/** Puts a node into a topic on the user's word, and takes it out of every other. */
export function userMembership(
  store: SqliteStoreImpl,
  childId: string,
  parentId: string,
  operation: OperationSnapshot,
  changes: ChangeAccumulator,
): void {
  leaveOtherTopics(store, childId, parentId, changes, operation.createdAt);
  const edge = { ...membership(childId, parentId), attributes: { graphGrowthUser: true } };
  const edgeId = store.graph.edgeIdFor(edge);
  // The lists of all members stand once, in the operation's own snapshot, and not again with each member.
  const { groups: _groups, ...afterState } = operation.afterState;
  const targets = [childId, parentId, edgeId];
  const snapshot = {
    ...operation,
    snapshotId: newId("snapshot"),
    targets,
    beforeState: {},
    afterState,
  };
  insertConfirmedContribution(store, "edge", edgeId, edge, snapshot, changes);
}

/** Takes a node out of a topic. The edge goes; its contributions stay as retired history. */
export function retireMembership(
  store: SqliteStoreImpl,
  childId: string,
  parentId: string,
  changes: ChangeAccumulator,
  at: string,
): void {
  const edgeIds = membershipsOf(store, childId)
    .filter(({ toNodeId }) => toNodeId === parentId)
    .map(({ edgeId }) => edgeId);
  // A deleted node has lost its edge already, but the edge's contributions may be left.
  for (const edgeId of new Set([
    ...edgeIds,
    store.graph.edgeIdFor(membership(childId, parentId)),
  ])) {
    const contribIds = store.contributions.listByMemory("edge", edgeId).map((c) => c.contribId);
    const retired = retireContributions(store, contribIds, changes, at);
    if (retired.length === 0 && !edgeIds.includes(edgeId)) continue;
    store.graph.deleteEdge(edgeId);
    changes.add({ edgeIds: [edgeId] });
  }
}

/** Returns whether the node is a member of the topic that it stays in. */
function leaveOtherTopics(
  store: SqliteStoreImpl,
  childId: string,
  parentId: string,
  changes: ChangeAccumulator,
  at: string,
): boolean {
  const topicIds = new Set(membershipsOf(store, childId).map(({ toNodeId }) => toNodeId));
  const isMember = topicIds.delete(parentId);
  for (const topicId of topicIds) retireMembership(store, childId, topicId, changes, at);
  return isMember;
}
