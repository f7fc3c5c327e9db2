export { AgentChatPage, preloadChatPage } from "./lazy-chat-page.ts";
export type { ArrivingMessage } from "./transcript/arriving.ts";
export type { ChatLinks } from "./transcript/context.ts";
