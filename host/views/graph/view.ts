/*
 * Reads the stored graph and shapes it into what the window draws. Each way goes through
 * storedGraph, which drops what should not appear and the edges that lose an end by it. The
 * knowledge view then swaps stored topic membership for the edges of the computed hierarchy and
 * marks discoveries, while the relations view ties the entities to a node for the user, weighted
 * by attention. Nodes and edges are changed in place along the way, so the order of steps matters:
 * withDegrees needs both ends of a counted edge among the nodes it is given.
 */
import type { EntityAttention, GraphEdge, GraphNode, GraphResponse, GraphView } from "#api";
import { messages } from "#language";
import { inferenceInfoOf } from "#memory";
import { nowIso, type SqliteStoreImpl } from "#store";
import { buildHierarchyView, entityAttention, listDiscoveries, type HierarchyView } from "#topics";
import type { AssetClass } from "#vocabulary";
import { toGraphEdge, toGraphNode } from "../graph-items.ts";
import { viewMessages } from "../messages.ts";
import { keptMentions } from "./kept-mentions.ts";
import { shown } from "./shown.ts";

type Graph = Pick<GraphResponse, "nodes" | "edges">;

/**
 * Both the user's node and the attention edges that start at it carry this id, so the two must
 * stay equal.
 */
const SELF = "self";

/**
 * The graph that the window draws: knowledge in its topics, or entities around the user. Without a view,
 * everything as it is stored. It takes seconds in a large library, so it belongs into a reading thread.
 */
export function readGraphView(store: SqliteStoreImpl, view?: GraphView): GraphResponse {
  // Both views count degrees themselves. withDegrees adds to what a node already has, so wrapping
  // them here again would count their edges twice.
  const graph = view ? VIEWS[view](store) : withDegrees(storedGraph(store));
  return { ...graph, memories: [], generatedAt: nowIso() };
}

const VIEWS = { knowledge: knowledgeView, relations: relationsView };

/**
 * Nodes are filtered first and edges by the ids that are left, so no edge of the result points at
 * a node that is not in it.
 */
function storedGraph(
  store: SqliteStoreImpl,
  classes?: AssetClass[],
  hiddenIds?: ReadonlySet<string>,
): Graph {
  const stored = store.graph.readGraph(classes);
  const kept = stored.nodes.filter((node) => shown(node) && !hiddenIds?.has(node.nodeId));
  const ids = new Set(kept.map(({ nodeId }) => nodeId));
  const tags = store.tags.listForNodes([...ids]);
  const clusters = new Map(store.structure.listClusterStates().map((c) => [c.nodeId, c]));
  const inferredIds = store.contributions.graphLinkEdgeIds();
  return {
    nodes: kept.map((node) => {
      const names = tags.get(node.nodeId)?.map(({ name }) => name) ?? [];
      return toGraphNode(node, names, clusters.get(node.nodeId) ?? null);
    }),
    edges: stored.edges.filter(joins(ids)).map((record) => {
      const edge = toGraphEdge(record, inferredIds);
      if (edge.relation === "supports" || edge.relation === "contradicts") edge.family = "citation";
      // Only inferred edges cost a lookup of their own; one without a conclusion from the link
      // phase gets an empty reason.
      if (edge.inferred) edge.reason = linkInference(store, edge.edgeId)?.reason ?? "";
      return edge;
    }),
  };
}

/** How the graph found this edge by itself, if it did. */
export function linkInference(store: SqliteStoreImpl, edgeId: string) {
  const inferences = store.contributions.listConclusions("edge", edgeId).map(inferenceInfoOf);
  return inferences.find((inference) => inference?.phase === "link") ?? null;
}

function knowledgeView(store: SqliteStoreImpl): Graph {
  const hierarchy = buildHierarchyView(store);
  const hidden = new Set(hierarchy.hiddenTopicIds);
  const { nodes, edges: stored } = storedGraph(store, ["knowledge", "cognition", "nav"], hidden);
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  for (const { nodeId, tier, memberRefs, sourceCount, composition } of hierarchy.topics) {
    const node = byId.get(nodeId);
    // The hierarchy may name a topic that storedGraph left out; it is passed over.
    if (!node) continue;
    const memberCount = memberRefs.length;
    node.cluster = { tier: tier === 1 ? "root" : "mid", memberCount, sourceCount, composition };
  }
  // Membership is drawn from the hierarchy instead of the store, and its edges have to pass the
  // same test for both ends, as withDegrees relies on it.
  const edges = [
    ...stored.filter(({ relation }) => relation !== "member_of_cluster"),
    ...hierarchyEdges(hierarchy).filter(joins(byId)),
  ];
  markDiscoveries(store, edges);
  return withDegrees({ nodes, edges });
}

function hierarchyEdges({ parentEdges, aggregateEdges }: HierarchyView): GraphEdge[] {
  const families = [
    ["parent", parentEdges],
    ["aggregate", aggregateEdges],
  ] as const;
  return families.flatMap(([family, edges]) =>
    edges.map(({ edgeId, fromNodeId, toNodeId, relation, weight }) => ({
      ...edgeDefaults(edgeId, fromNodeId, toNodeId),
      relation,
      weight,
      family,
    })),
  );
}

/**
 * Turns edges that are already in the list into discoveries, overwriting family and reason; a
 * discovery whose edge is not drawn adds nothing.
 */
function markDiscoveries(store: SqliteStoreImpl, edges: GraphEdge[]): void {
  const active = listDiscoveries(store, { status: "active", limit: 500 });
  const byEdge = new Map(active.map((discovery) => [discovery.edgeId, discovery]));
  for (const edge of edges) {
    const discovery = byEdge.get(edge.edgeId);
    if (!discovery) continue;
    const { reason, proposalId: discoveryId } = discovery;
    Object.assign(edge, { family: "discovery", inferred: true, reason, discoveryId, discovery });
  }
}

function relationsView(store: SqliteStoreImpl): Graph {
  // Degrees are counted before the attention edges exist, so attention does not raise them.
  // Counting after those were pushed would look up the user's node, which is added only on return,
  // and fail.
  const { nodes, edges } = withDegrees(storedGraph(store, ["entity"]));
  for (const edge of edges) edge.family = "objective";
  const entityIds = nodes.map(({ nodeId }) => nodeId);
  const attention = entityAttention(store, { entityIds, scan: keptMentions(store) });
  for (const node of nodes) {
    node.attention = attention.get(node.nodeId) ?? NO_ATTENTION;
    const { score } = node.attention;
    if (score === 0) continue;
    const edge = edgeDefaults(`attention:${node.nodeId}`, SELF, node.nodeId);
    // The weight grows with the score but stays below 1: a score of 1 gives 0.5, a score of 3
    // gives 0.75.
    edges.push({ ...edge, family: "attention", weight: score / (1 + score) });
  }
  return { nodes: [selfNode(), ...nodes], edges };
}

/**
 * One object shared by all entities without attention, so it must not be changed through a node.
 */
const NO_ATTENTION: EntityAttention = {
  score: 0,
  lastAt: null,
  eventCount: 0,
  mentionCount: 0,
  lastMentionAt: null,
  isFamily: false,
  familyEvidenceIds: [],
};

/** Edges that are still to be verified don't count. */
function withDegrees(graph: Graph): Graph {
  const byId = new Map(graph.nodes.map((node) => [node.nodeId, node]));
  for (const { candidate, fromNodeId, toNodeId } of graph.edges) {
    if (candidate) continue;
    byId.get(fromNodeId)!.degree++;
    byId.get(toNodeId)!.degree++;
  }
  return graph;
}

/** Tests whether both ends of an edge are among the nodes. */
export function joins(nodeIds: { has(nodeId: string): boolean }) {
  return (edge: Pick<GraphEdge, "fromNodeId" | "toNodeId">) =>
    nodeIds.has(edge.fromNodeId) && nodeIds.has(edge.toNodeId);
}

/** An edge that is drawn but not stored. */
function edgeDefaults(edgeId: string, fromNodeId: string, toNodeId: string): GraphEdge {
  return {
    edgeId,
    relationId: edgeId,
    version: 1,
    fromNodeId,
    toNodeId,
    relation: "related_to",
    weight: null,
    evidenceLevel: "direct",
    candidate: false,
    inferred: false,
    family: "semantic",
    reviewStatus: null,
    reason: "",
    discoveryId: null,
    discovery: null,
  };
}

/** Stands for the user among the entities. */
function selfNode(): GraphNode {
  return {
    nodeId: SELF,
    assetClass: "entity",
    kind: "person",
    nodeKind: "entity",
    name: messages(viewMessages).self,
    description: "",
    displayFamily: "entity",
    opinionState: null,
    degree: 0,
    attention: null,
    anchorId: null,
    domain: "",
    callState: "standard",
    lifecycleStatus: "active",
    contactCount: 0,
    usefulCount: 0,
    lastContact: null,
    evidenceLevel: "direct",
    sensitiveCategories: [],
    scope: { level: "global" },
    tags: [],
    cluster: null,
  };
}
