import { useTimelineIsEmpty } from "#window/features/timeline";
import { useNoRecords } from "#window/records";
import { useAddress } from "./address.ts";

/** Whether the stage in view has nothing to show but its invitation to upload. */
export function useStageEmpty(): boolean {
  const view = useAddress((search) => search.view);
  const zoom = useAddress((search) => search.zoom);
  const isGraphEmpty = useNoRecords(view === "graph");
  return useTimelineIsEmpty(zoom, view === "memory") || isGraphEmpty;
}
