import { lazy } from "react";

const load = () => import("./agent-chat-page.tsx");

/** Fetches the page ahead of its first use; everything that draws Markdown comes with it. */
export const preloadChatPage = (): void => void load();

/** One chat, as it grows. It fills its parent, which has a height of its own. */
export const AgentChatPage = lazy(async () => ({ default: (await load()).AgentChatPage }));
