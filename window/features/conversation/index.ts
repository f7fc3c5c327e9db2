import { lazily } from "#window/ui";

export type { ArrivingMessage } from "./transcript/arriving.ts";
export type { ChatLinks } from "./transcript/context.ts";

/** One chat, as it grows. It fills its parent, which has a height of its own. */
export const AgentChatPage = lazily(
  async () => (await import("./agent-chat-page.tsx")).AgentChatPage,
);
