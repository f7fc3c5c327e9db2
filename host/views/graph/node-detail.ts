/*
 * Assembles the card of one node from three sources: its stored record, its entry in the laid
 * view, and further reads for claims, neighbors, members and history. `neighborsOf` and
 * `readableMembers` both ask `isHiddenTopic` before they give away a topic's name. `evolutionOf`
 * walks from node to node along replacements and attitudes.
 */
import { buildEventHit, getTopicMembers } from "#access";
import type { ClaimItem, NodeDetail } from "#api";
import { attitudeKey, type CurrentAttitude } from "#managing";
import type { NodeRecord, SqliteStoreImpl } from "#store";
import { compareTexts } from "#text";
import { gateContext, participantOf, shownTopic } from "#topics";
import { claimsAndEvidence } from "../claims.ts";
import { toGraphNode } from "../graph-items.ts";
import { nodeAssociations } from "./associations.ts";
import type { LaidView } from "./laid-view.ts";
import { shown } from "./shown.ts";
import { linkInference } from "./view.ts";

/** Everything that a node's card shows. Degree, attention and place are those of the view, if it has the node. */
export function nodeDetail(store: SqliteStoreImpl, node: NodeRecord, view: LaidView): NodeDetail {
  const { nodeId } = node;
  const tags = store.tags.listForNode(nodeId).map(({ name }) => name);
  // A node outside the view starts from `toGraphNode`, with degree 0 and null attention, and
  // `placeOf` then gives it an orphan's place.
  return {
    ...(view.node(nodeId) ?? toGraphNode(node, tags, store.structure.getClusterState(nodeId))),
    ...view.placeOf(nodeId),
    aliases: node.aliases,
    assertedBy: node.assertedBy,
    assertedName: node.assertedName,
    // The user's own view is shown as the user thinks of it now.
    stance: (node.assertedBy === "user" && attitudeTo(store, nodeId)?.stance) || node.stance,
    verificationStatus: node.verificationStatus,
    candidateReason: node.candidateReason,
    provisional: node.provisional,
    userLockedFields: node.userLockedFields,
    callPolicy: node.callPolicy,
    revision: node.revision,
    knowledgeState: node.knowledgeState,
    resolutionState: node.resolutionState,
    createdAt: node.createdAt,
    updatedAt: node.updatedAt,
    ...claimsAndEvidence(store, "node", nodeId),
    ...nodeAssociations(store, nodeId),
    neighbors: neighborsOf(store, nodeId, view),
    topicMembers: node.assetClass === "nav" ? readableMembers(store, nodeId, view) : [],
    evolution: evolutionOf(store, nodeId),
  };
}

/** The name of a topic that the user doesn't see may stem from a memory that is gone. */
function isHiddenTopic(store: SqliteStoreImpl, node: NodeRecord, view: LaidView): boolean {
  const { assetClass, nodeId } = node;
  // Only topics can be hidden here. Being in the view is enough to be seen; `shownTopic` is asked
  // only about the others.
  return assetClass === "nav" && !view.node(nodeId) && !shownTopic(store, nodeId);
}

function neighborsOf(
  store: SqliteStoreImpl,
  nodeId: string,
  view: LaidView,
): NodeDetail["neighbors"] {
  // Edges come from the store and not from the view, so a neighbor may be a node that the view
  // lacks. An edge from the node to itself counts as "out".
  return store.graph.listEdges(nodeId).flatMap(({ edgeId, relation, fromNodeId, toNodeId }) => {
    const direction = fromNodeId === nodeId ? "out" : "in";
    const other = store.graph.getNode(direction === "out" ? toNodeId : fromNodeId);
    if (!shown(other) || isHiddenTopic(store, other, view)) return [];
    const end = { nodeId: other.nodeId, name: other.name, assetClass: other.assetClass };
    return { ...end, relation, direction, edgeId, inference: linkInference(store, edgeId) };
  });
}

function readableMembers(
  store: SqliteStoreImpl,
  topicId: string,
  view: LaidView,
): NodeDetail["topicMembers"] {
  // One context serves all members. Those that can't be read are left out without a trace, so the
  // list may be shorter than the topic's membership.
  const context = gateContext(store);
  return getTopicMembers(store, topicId).flatMap(({ kind, id }) => {
    if (kind === "event") {
      const event = store.memory.get(id);
      // A missing event and one that the gate refuses both yield nothing.
      return event && buildEventHit(context, event).allowed ? { kind, id, name: event.title } : [];
    }
    const node = store.graph.getNode(id);
    const isReadable = node && !isHiddenTopic(store, node, view) && participantOf(context, node);
    return isReadable ? { kind, id, name: node.name } : [];
  });
}

function attitudeTo(store: SqliteStoreImpl, nodeId: string): CurrentAttitude | null {
  return store.settings.get(attitudeKey("node", nodeId)) as CurrentAttitude | null;
}

/** How far the chain of a node's successors and predecessors is followed. */
const MOST_STEPS = 40;

/** The claims of a node, of what replaced it, of what it replaced and of the user's attitude to it; oldest first. */
function evolutionOf(store: SqliteStoreImpl, firstId: string): ClaimItem[] {
  // The loop below also visits what is pushed while it runs, which makes this a breadth-first
  // walk. An entry's position tells how early it was found.
  const queue = [firstId];
  const steps: { claim: ClaimItem; position: number }[] = [];
  for (const [position, nodeId] of queue.entries()) {
    // Counts queue entries, including repeats and hidden nodes, so fewer than 40 nodes may
    // contribute claims.
    if (position === MOST_STEPS) break;
    // Only the first entry of an id passes, as `indexOf` finds that one. This ends cycles, such as
    // A replaced by B whose claim supersedes A, and keeps claims from being listed twice.
    const node = queue.indexOf(nodeId) === position ? store.graph.getNode(nodeId) : null;
    // The walk doesn't go on through a missing or hidden node: what lies beyond it appears only if
    // another path leads there.
    if (!node || node.visibility === "hidden") continue;
    const { claims } = claimsAndEvidence(store, "node", nodeId);
    steps.push(...claims.map((claim) => ({ claim, position })));
    const replaced = store.contributions
      .listByMemory("node", nodeId, ["active", "provisional"])
      .map(({ assertion }) => assertion.supersedesId);
    // Both directions are followed: the successor through `supersededBy`, the predecessors through
    // the claims' `supersedesId`. Absent ids are filtered out before the push.
    const next = [node.supersededBy, attitudeTo(store, nodeId)?.nodeId, ...replaced];
    queue.push(...next.filter((id) => typeof id === "string"));
  }
  // Among claims of the same time, those of nodes found later go first: position 2 comes before
  // position 0. The claim's id settles what is still equal, so the order doesn't depend on the
  // walk.
  return steps
    .toSorted(
      (a, b) =>
        compareTexts(a.claim.createdAt, b.claim.createdAt) ||
        b.position - a.position ||
        compareTexts(a.claim.contribId, b.claim.contribId),
    )
    .map(({ claim }) => claim);
}
