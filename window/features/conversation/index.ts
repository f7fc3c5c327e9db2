export { AgentChatPage, preloadChatPage } from "./lazy-chat-page.ts";
export type { ChatLinks } from "./transcript/context.ts";
