/*
 * Fills the graph stage from the address, and turns what the user does there into address changes,
 * uploads or chat intents. A selected node goes out through `go` and comes back as a prop, so no
 * copy of it is kept here.
 */
import { GraphStage } from "#window/features/graph";
import { useNoRecords } from "#window/records";
import { go, useAddress } from "../address.ts";
import { askAboutNode, manageMemory, openChat } from "../intents.ts";
import { uploadQuietly } from "../sending/uploads.ts";

export function GraphPlace({ active }: { active: boolean }) {
  // The hooks inside these props have to run on every render, also while `active` is false.
  return (
    <GraphStage
      active={active}
      selectedNodeId={useAddress(({ node }) => node)}
      onSelectNode={go.selectNode}
      reviewOpen={useAddress(({ review }) => Boolean(review))}
      onReview={go.setReview}
      noRecords={useNoRecords(useAddress(({ side }) => side === "record"))}
      onUpload={uploadQuietly}
      onOpenSource={go.openSource}
      onOpenNode={go.openNode}
      onOpenEntity={go.openEntity}
      onOpenEvent={go.openEvent}
      onOpenAgent={openChat}
      onOpenActivity={go.openActivity}
      onAsk={askAboutNode}
      onManagePrompt={manageMemory}
    />
  );
}
