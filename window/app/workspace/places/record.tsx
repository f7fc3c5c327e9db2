/*
 * Shows the record that the address names, and turns its links into address changes. It also
 * raises the offline cover when the page reports that it is offline.
 */
import { RecordPage } from "#window/features/record";
import { overlayOf } from "../address-operations.ts";
import { currentAddress, go, useAddress } from "../address.ts";
import { raiseOfflineCover } from "./offline-cover.tsx";

/** Deleting takes time, and the user may be reading something else by now. */
function closeDeletedRecord(sourceId: string): void {
  const address = currentAddress();
  // With record "a" deleted while "b" is open, the ids differ and "b" stays. The overlay is
  // checked too, as `source` alone doesn't tell what is on top.
  if (overlayOf(address) === "record" && address.source === sourceId) go.closeStage();
}

export function RecordPlace() {
  return (
    <RecordPage
      sourceId={useAddress(({ source }) => source ?? "")}
      hit={useAddress(({ hit }) => hit)}
      onClose={go.closeStage}
      onDeleted={closeDeletedRecord}
      onOpenNode={go.openNode}
      onOpenEvent={go.openEvent}
      onPreview={go.openOriginal}
      onOffline={raiseOfflineCover}
    />
  );
}
