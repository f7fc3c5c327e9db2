import { lazily } from "#window/ui";

/** The open files beside the conversation. It fills its parent. */
export const FilePane = lazily(async () => (await import("./file-pane.tsx")).FilePane);
