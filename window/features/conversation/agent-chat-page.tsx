import type { ReactNode } from "react";
import type { IngestItem } from "#harness";
import type { AgentRunState } from "./run-state.ts";

export interface AgentChatPageProps {
  /** A chat, or "new" for one still to be made. Give the page a `key` of it: one page, one chat. */
  sessionId: string;
  /** Told whenever something in it changes, and of `EMPTY_AGENT_RUN` when the page goes. */
  onRunStateChange: (state: AgentRunState) => void;
  /** Draws the card of what was taken into memory. */
  renderIngestCard: (item: IngestItem) => ReactNode;
}

/** One chat, as it grows. It fills its parent, which has a height of its own. */
export function AgentChatPage({ sessionId }: AgentChatPageProps) {
  return <div className="h-full overflow-y-auto">{sessionId}</div>;
}
