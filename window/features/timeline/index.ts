import { lazily } from "#window/ui";

export { useTimelineIsEmpty } from "./queries.ts";

/** The user's memories on an axis of time. It fills its parent. */
export const MemoryStage = lazily(async () => (await import("./memory-stage.tsx")).MemoryStage);
