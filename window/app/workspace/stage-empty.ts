import { useQuery } from "@tanstack/react-query";
import { useTimelineIsEmpty } from "#window/features/timeline";
import { graphIsEmpty, graphOverviewQuery } from "#window/memory";
import { useAddress } from "./address.ts";

/** Whether the stage in view has nothing to show but its invitation to upload. */
export function useStageEmpty(): boolean {
  const view = useAddress((search) => search.view);
  const zoom = useAddress((search) => search.zoom);
  const graph = useQuery({
    ...graphOverviewQuery(),
    enabled: view === "graph",
    select: graphIsEmpty,
  });
  return useTimelineIsEmpty(zoom, view === "memory") || (view === "graph" && graph.data === true);
}
