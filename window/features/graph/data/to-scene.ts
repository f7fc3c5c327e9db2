/*
 * Turns a merged graph into the nodes and links that the canvas draws, and cuts them down to a
 * level. Unassigned opinions are set aside first; the others get parents from their edges, and
 * those parents feed the topics' colours and the layout, so they must be known before both. Each
 * node then becomes an engine node with its size, heat and position. The lookup maps keep every
 * node and edge of the graph, including those that are not laid out or linked.
 */
import type { GraphEdge, GraphNode, GraphOverviewNode } from "#api";
import { i18n } from "#window/lib";
import { dimOf, engineKindOf } from "#window/memory";
import { LVR, type EngineLink, type EngineNode } from "../engine/items.ts";
import type { Vector } from "../layout/directions.ts";
import { layoutGalaxy } from "../layout/galaxy.ts";
import { depthOf, linkKind, ORPHAN_DEPTH, parentMap, stableAngle, topicDims } from "./hierarchy.ts";
import type { Graph } from "./merge-graph.ts";

const COMPOSITION_PARTS = ["self", "other", "unassigned"] as const;

/** A graph, laid out for the canvas. */
export interface Scene {
  nodes: EngineNode[];
  links: EngineLink[];
  byId: Map<string, GraphOverviewNode>;
  vmById: Map<string, EngineNode>;
  edgeById: Map<string, GraphEdge>;
  /** The deepest level of the hierarchy, loaded or not. */
  maxDepth: number;
  radius: number;
}

function radiusOf(node: GraphOverviewNode): number {
  if (node.assetClass === "nav") return depthOf(node) === 0 ? LVR[0] : LVR[1];
  // A node with 5 or more links is 1.55 times the base size, one with 2 to 4 links 1.25 times.
  if (node.degree >= 5) return LVR[2] * 1.55;
  return node.degree >= 2 ? LVR[2] * 1.25 : LVR[2];
}

function heatOf({ cluster, assetClass, contactCount }: GraphNode, maxContact: number): number {
  if (cluster?.tier === "root") return 1;
  const isEntity = assetClass === "entity";
  // Without any contacts in the graph there is nothing to compare with, and the division below
  // would be by zero.
  if (!maxContact) return isEntity ? 0.9 : 0.55;
  const base = isEntity ? 0.6 : 0.5;
  // The busiest node reaches 1. With 3 contacts where the most is 12, an entity gets 0.6 + 0.4 ×
  // 0.25 = 0.7 and another node 0.625.
  return base + ((1 - base) * contactCount) / maxContact;
}

/** Whose views a topic holds. */
function compositionSubtitle({ cluster }: GraphNode): string | undefined {
  const parts = COMPOSITION_PARTS.flatMap((part) => {
    const n = cluster?.composition?.[part];
    // A part that is missing or zero is left out, and with no parts at all there is no label.
    return n ? [i18n.t(`graph:graph.growth.compositionParts.${part}`, { n })] : [];
  });
  return parts.length
    ? i18n.t("graph:graph.growth.compositionLine", { parts: parts.join(" / ") })
    : undefined;
}

function linkOf(edge: GraphEdge): EngineLink {
  const { fromNodeId: from, toNodeId: to, edgeId, relation } = edge;
  const kind = linkKind(edge);
  return {
    from,
    to,
    kind,
    edgeId,
    directed: kind === "reference",
    negative: relation === "contradicts",
  };
}

/** Views of unclear origin stand apart, in a column left of the galaxy. */
function placeApart(id: string, galaxyRadius: number): Vector {
  // The angle comes from the id, so a view keeps its height in the column from one layout to the
  // next.
  const angle = stableAngle(id);
  return [-galaxyRadius - 65, Math.sin(angle) * 130, Math.cos(angle) * 30];
}

export function toGraphScene(graph: Graph, maxDepth: number): Scene {
  const assigned = graph.nodes.filter(({ opinionState }) => opinionState !== "unassigned");
  const assignedById = new Map(assigned.map((node) => [node.nodeId, node]));
  // An edge with an unassigned end makes no parent and no link, but it can still be found in
  // edgeById.
  const edges = graph.edges.filter(
    ({ fromNodeId, toNodeId }) => assignedById.has(fromNodeId) && assignedById.has(toNodeId),
  );
  const parentOf = parentMap(assignedById, edges);
  const branches = new Set(parentOf.values());
  const dims = topicDims(graph.nodes, parentOf);
  const maxContact = graph.nodes.reduce(
    (most, { contactCount }) => Math.max(most, contactCount),
    0,
  );
  const { positions, radius } = layoutGalaxy(
    assigned.map((node) => ({
      id: node.nodeId,
      depth: depthOf(node),
      orphan: !assignedById.has(node.clusterId ?? ""),
      parentId: parentOf.get(node.nodeId),
      radius: radiusOf(node),
    })),
  );

  const nodes = graph.nodes.map((node): EngineNode => {
    const { nodeId: id } = node;
    const kind = engineKindOf(node);
    // Knowledge and cognition never go below 2, even at the root of a cluster, and a node in no
    // cluster has its depth of 99 cut to 3.
    const lv = Math.max(
      Math.min(3, depthOf(node)),
      kind === "knowledge" || kind === "cognition" ? 2 : 0,
    );
    // The layout has no position for the unassigned nodes, so they take the one beside the galaxy.
    return {
      id,
      name: node.name,
      kind,
      entityKind: node.kind,
      opinionState: node.opinionState,
      dim: dims.get(id) ?? dimOf(node),
      m: heatOf(node, maxContact),
      lv,
      radius: radiusOf(node),
      leaf: lv >= 2 && !branches.has(id),
      ring: kind === "topic" || (kind === "knowledge" && node.clusterId === id && node.depth === 0),
      parentId: parentOf.get(id),
      compositionLabel: compositionSubtitle(node),
      P: positions.get(id) ?? placeApart(id, radius),
    };
  });

  // The given maxDepth is a lower bound: with 1 given and a clustered node at depth 3 loaded, it
  // becomes 3. Nodes in no cluster don't count.
  return {
    nodes,
    links: edges.map(linkOf),
    byId: new Map(graph.nodes.map((node) => [node.nodeId, node])),
    vmById: new Map(nodes.map((node) => [node.id, node])),
    edgeById: new Map(graph.edges.map((edge) => [edge.edgeId, edge])),
    maxDepth: graph.nodes.reduce(
      (most, { clusterId, depth }) => (clusterId === null ? most : Math.max(most, depth)),
      maxDepth,
    ),
    radius,
  };
}

/** The part of a scene down to a level. Nodes in no cluster come with the last level; revealed ones show at every level. */
export function visibleAtLevel(scene: Scene, level: number, revealedIds: ReadonlySet<string>) {
  function isShown(id: string): boolean {
    const depth = depthOf(scene.byId.get(id)!);
    return revealedIds.has(id) || level >= (depth === ORPHAN_DEPTH ? scene.maxDepth : depth);
  }
  // A revealed node whose neighbour is hidden shows without that link, since both ends must be
  // visible.
  return {
    nodes: scene.nodes.filter(({ id }) => isShown(id)),
    links: scene.links.filter(({ from, to }) => isShown(from) && isShown(to)),
  };
}
