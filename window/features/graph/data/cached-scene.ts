import type { GraphOverviewNode, GraphOverviewResponse } from "#api";
import { mergeGraph, type Graph } from "./merge-graph.ts";
import { toGraphScene, type Scene } from "./to-scene.ts";

export interface LoadedScene extends Scene {
  /** The members of the expanded clusters, which show at every level. */
  revealedIds: Set<string>;
}

// Every overview has a new time stamp, but the query cache keeps its lists while they are equal.
const scenes = new WeakMap<GraphOverviewNode[], { inputs: unknown[]; scene: LoadedScene }>();

/** The scene of the overview, the expanded clusters and perhaps one lone node. It is laid out anew only when one of them changes. */
export function cachedScene(
  overview: GraphOverviewResponse,
  clusters: Graph[],
  lone: GraphOverviewNode | undefined,
  language: string,
): LoadedScene {
  const inputs = [
    overview.edges,
    overview.maxDepth,
    lone,
    language,
    ...clusters.flatMap(({ nodes, edges }) => [nodes, edges]),
  ];
  const known = scenes.get(overview.nodes);
  if (
    known?.inputs.length === inputs.length &&
    inputs.every((input, index) => input === known.inputs[index])
  )
    return known.scene;

  const graph = mergeGraph([overview, ...clusters, { nodes: lone ? [lone] : [], edges: [] }]);
  const revealedIds = new Set(clusters.flatMap(({ nodes }) => nodes.map(({ nodeId }) => nodeId)));
  const scene = { ...toGraphScene(graph, overview.maxDepth), revealedIds };
  scenes.set(overview.nodes, { inputs, scene });
  return scene;
}
