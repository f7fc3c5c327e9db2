import { useState } from "react";
import type { GraphOverviewNode } from "#api";
import { useLocale } from "#window/lib";
import { useClusterQueries, useGraphOverview, useNodeDetail } from "#window/memory";
import { cachedScene } from "./cached-scene.ts";
import type { Graph } from "./merge-graph.ts";

const holds = ({ nodes }: Graph, id: string) => nodes.some(({ nodeId }) => nodeId === id);
const clusterToLoad = ({ assetClass, nodeId, clusterId }: GraphOverviewNode) =>
  assetClass === "nav" ? nodeId : clusterId;

/**
 * The galaxy as far as it is loaded: the overview, the clusters that the user expanded, and the
 * selected node. One that the overview lacks comes with its cluster, or alone when it has none.
 */
export function useGalaxy(selectedId: string | null, active: boolean) {
  const [expanded, setExpanded] = useState<string[]>([]);
  // Roots that no longer exist. Only the user asks for them again.
  const [missing, setMissing] = useState<string[]>([]);
  const overview = useGraphOverview("knowledge", active);
  const clusters = useClusterQueries(expanded, "knowledge", active);
  const detail = useNodeDetail(selectedId).data;
  const language = useLocale();

  const loaded = clusters.flatMap(({ data }) => data ?? []);
  const isAbsent =
    overview.data &&
    detail &&
    detail.assetClass !== "entity" &&
    ![overview.data, ...loaded].some((part) => holds(part, detail.nodeId));
  const wanted = isAbsent ? clusterToLoad(detail) : null;
  const gone = expanded.filter((_, index) => clusters[index]?.isGone);
  if (gone.length) {
    setMissing([...missing, ...gone]);
    setExpanded(expanded.filter((id) => !gone.includes(id)));
  } else if (wanted && !expanded.includes(wanted) && !missing.includes(wanted)) {
    setExpanded([...expanded, wanted]);
  }
  const scene =
    overview.data &&
    cachedScene(overview.data, loaded, isAbsent && !wanted ? detail : undefined, language);

  return {
    overview,
    scene,
    selected: scene?.byId.get(selectedId ?? "") ?? detail,
    /** Whether all members of a cluster are shown, and the way to change that. */
    expansionOf: (rootId: string) => ({
      expanded: expanded.includes(rootId),
      loading: clusters[expanded.indexOf(rootId)]?.isPending ?? false,
      onToggle() {
        setMissing(missing.filter((id) => id !== rootId));
        setExpanded(
          expanded.includes(rootId)
            ? expanded.filter((id) => id !== rootId)
            : [...expanded, rootId],
        );
      },
    }),
  };
}

export type Galaxy = ReturnType<typeof useGalaxy>;
