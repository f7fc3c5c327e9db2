/*
 * Shows the chat that the address names and ties it to the rest of the workspace. Links in the
 * chat turn into address changes or saves, and each run state the page reports is written to
 * `agentRun`, where the sending code reads it.
 */
import type { AgentRunState } from "#window/chats";
import { AgentChatPage, type ChatLinks } from "#window/features/conversation";
import { refreshSessionLists, useStore } from "#window/lib";
import { go, useAddress } from "../address.ts";
import { closeDeletedChat } from "../intents.ts";
import { agentRun } from "../page-state.ts";
import { arriving } from "../sending/hand-over.ts";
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

/** The chat's row in the sidebar follows at once, not with the next poll. */
function followRun(run: AgentRunState): void {
  const before = agentRun.get();
  agentRun.set(run);
  // Approvals are compared by count alone, so one replaced by another in a single step isn't a
  // turn.
  const hasTurned =
    run.running !== before.running || run.approvals.length !== before.approvals.length;
  // With no chat in the earlier state there is nothing to compare with: a first load refreshes
  // nothing.
  if (before.sessionId && hasTurned) void refreshSessionLists();
}

export function ConversationPlace() {
  const sessionId = useAddress(({ agent }) => agent ?? "new");
  // A message carries "new" until its chat is made, then the real id, so it fits first the one
  // page and then the other.
  const message = useStore(arriving);
  return (
    <AgentChatPage
      key={sessionId}
      sessionId={sessionId}
      arriving={message && message.sessionId !== sessionId ? undefined : message}
      links={links}
      onRunStateChange={followRun}
      onDeleted={closeDeletedChat}
    />
  );
}
