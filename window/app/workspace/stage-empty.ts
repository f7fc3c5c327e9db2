import { useNoRecords } from "#window/records";
import { useAddress } from "./address.ts";

/** Whether the stage in view has nothing to show but its invitation to upload. */
export function useStageEmpty(): boolean {
  return useNoRecords(useAddress(({ view }) => view !== "relations"));
}
