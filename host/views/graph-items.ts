/*
 * Turns stored node and edge records into the items that the API sends. Nothing is read from the
 * store here: tags, cluster state and the set of inferred edge ids come from the caller. What a
 * single record can't tell gets a neutral value, such as degree 0 or a null review status.
 */
import type { GraphEdge, GraphNode } from "#api";
import type { ClusterState, EdgeRecord, NodeRecord } from "#store";
import { isOpinionKind, nodeKindLabel, opinionStateOf } from "#vocabulary";

/** A node as lists show it; what depends on the rest of a view is left empty. */
export function toGraphNode(
  node: NodeRecord,
  tags: string[],
  cluster: ClusterState | null,
): GraphNode {
  const { assetClass, kind } = node;
  // A null `cluster` passes through `cluster && ...` as null, so a node without cluster state
  // needs no case of its own.
  return {
    nodeId: node.nodeId,
    assetClass,
    kind,
    nodeKind: nodeKindLabel(assetClass, kind),
    name: node.name,
    description: node.description,
    displayFamily: displayFamilyOf(node),
    opinionState: opinionStateOf(node),
    degree: 0,
    attention: null,
    anchorId: node.anchorId,
    domain: node.domain,
    callState: node.callState,
    lifecycleStatus: node.lifecycleStatus,
    contactCount: node.contactCount,
    usefulCount: node.usefulCount,
    lastContact: node.lastContact,
    evidenceLevel: node.evidenceLevel,
    sensitiveCategories: node.sensitiveCategories,
    scope: node.scope,
    tags,
    cluster: cluster && {
      tier: cluster.tier,
      memberCount: cluster.memberCount,
      sourceCount: cluster.sourceCount,
      composition: null,
    },
  };
}

/**
 * The asset class decides before the kind: an entity stays "entity" whatever its kind. For the
 * classes that remain, a kind that is no opinion gives "fact".
 */
export function displayFamilyOf({ assetClass, kind }: NodeRecord): GraphNode["displayFamily"] {
  if (assetClass === "nav") return "topic";
  if (assetClass === "entity") return "entity";
  return isOpinionKind(kind) ? "opinion" : "fact";
}

/** `inferredIds`: the edges that the graph found by itself. */
export function toGraphEdge(edge: EdgeRecord, inferredIds?: ReadonlySet<string>): GraphEdge {
  // Without `inferredIds` the edge counts as not inferred, so a caller who needs that flag must
  // pass the set.
  return {
    edgeId: edge.edgeId,
    relationId: edge.relationId,
    version: edge.version,
    fromNodeId: edge.fromNodeId,
    toNodeId: edge.toNodeId,
    relation: edge.relation,
    weight: edge.weight,
    evidenceLevel: edge.evidenceLevel,
    candidate: edge.status === "candidate",
    inferred: inferredIds?.has(edge.edgeId) ?? false,
    family: familyOf(edge),
    reviewStatus: null,
    reason: "",
    discoveryId: null,
    discovery: null,
  };
}

/**
 * The family steers the layout too: a single "parent" edge among those given to `findClusters`
 * makes the clusters follow topics instead of entities.
 */
function familyOf({ relation }: EdgeRecord): GraphEdge["family"] {
  if (relation === "member_of_cluster") return "parent";
  return relation === "derived_from" ? "provenance" : "semantic";
}
