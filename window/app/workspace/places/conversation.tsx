import { AgentChatPage } from "#window/features/conversation";
import { useAddress } from "../address.ts";
import { agentRun } from "../page-state.ts";

export function ConversationPlace() {
  const sessionId = useAddress(({ agent }) => agent ?? "new");
  return <AgentChatPage key={sessionId} sessionId={sessionId} onRunStateChange={agentRun.set} />;
}
