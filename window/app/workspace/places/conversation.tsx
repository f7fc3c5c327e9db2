import { AgentChatPage, type ChatLinks } from "#window/features/conversation";
import { go, useAddress } from "../address.ts";
import { closeDeletedChat } from "../intents.ts";
import { agentRun } from "../page-state.ts";
import { saveAttachment, saveOutputs } from "../sending/uploads.ts";

const links: ChatLinks = {
  onOpenFile: go.openFile,
  onOpenSource: go.openSource,
  onOpenNode(nodeId) {
    go.setView("graph");
    go.selectNode(nodeId);
  },
  onOpenMemory: () => go.setView("memory"),
  onSaveAttachment: saveAttachment,
  onSaveOutputs: saveOutputs,
};

export function ConversationPlace() {
  const sessionId = useAddress(({ agent }) => agent ?? "new");
  return (
    <AgentChatPage
      key={sessionId}
      sessionId={sessionId}
      links={links}
      onRunStateChange={agentRun.set}
      onDeleted={closeDeletedChat}
    />
  );
}
