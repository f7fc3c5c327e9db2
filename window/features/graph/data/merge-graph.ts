import type { GraphEdge, GraphOverviewNode } from "#api";

export interface Graph {
  nodes: GraphOverviewNode[];
  edges: GraphEdge[];
}

/** Joins answers into one graph. A node keeps its first place and takes its last record; an edge needs both its ends. */
export function mergeGraph(parts: Graph[]): Graph {
  const nodes = new Map(parts.flatMap((part) => part.nodes).map((node) => [node.nodeId, node]));
  const edges = new Map(
    parts
      .flatMap((part) => part.edges)
      .filter(({ fromNodeId, toNodeId }) => nodes.has(fromNodeId) && nodes.has(toNodeId))
      .map((edge) => [edge.edgeId, edge]),
  );
  return { nodes: [...nodes.values()], edges: [...edges.values()] };
}
