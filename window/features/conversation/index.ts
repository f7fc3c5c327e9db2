export { AgentChatPage, preloadChatPage } from "./lazy-chat-page.ts";
