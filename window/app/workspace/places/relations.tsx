/*
 * Fills the relations stage from the address. It reads and sets the same `node` field as the graph
 * stage, so the two share one selection.
 */
import { RelationsStage } from "#window/features/relations";
import { go, useAddress } from "../address.ts";
import { askAboutNode, manageMemory } from "../intents.ts";

export function RelationsPlace({ active }: { active: boolean }) {
  return (
    <RelationsStage
      active={active}
      selectedNodeId={useAddress(({ node }) => node)}
      onSelectNode={go.selectNode}
      onOpenNode={go.openNode}
      onOpenEvent={go.openEvent}
      onOpenSource={go.openSource}
      onAsk={askAboutNode}
      onManagePrompt={manageMemory}
    />
  );
}
