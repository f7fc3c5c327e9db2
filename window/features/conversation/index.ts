export type { AgentChatPageProps } from "./agent-chat-page.tsx";
export type { OnDecide } from "./approvals/approval-dock.tsx";
export { Composer, type ComposerProps, type Injection } from "./composer/composer.tsx";
export { AgentChatPage, preloadChatPage } from "./lazy-chat-page.ts";
export { EMPTY_AGENT_RUN, sessionSendBlock, type AgentRunState } from "./run-state.ts";
