/*
 * Fills the memory stage from the address, where zoom, selected event and open review are kept.
 * Each change goes out through `go` and returns as a prop.
 */
import { MemoryStage } from "#window/features/timeline";
import { useNoRecords } from "#window/records";
import { go, useAddress } from "../address.ts";
import { manageMemory } from "../intents.ts";
import { uploadQuietly } from "../sending/uploads.ts";

export function TimelinePlace({ active }: { active: boolean }) {
  // `review` is the same address field that the graph stage uses, and the stage learns only
  // whether it is set.
  return (
    <MemoryStage
      active={active}
      zoom={useAddress(({ zoom }) => zoom)}
      onZoomChange={go.setZoom}
      selectedEventId={useAddress(({ event }) => event)}
      onSelectEvent={go.selectEvent}
      reviewOpen={useAddress(({ review }) => Boolean(review))}
      onReview={go.setReview}
      noRecords={useNoRecords(useAddress(({ side }) => side === "record"))}
      onUpload={uploadQuietly}
      onOpenSource={go.openSource}
      onOpenNode={go.openNode}
      onOpenEntity={go.openEntity}
      onManagePrompt={manageMemory}
    />
  );
}
