export { MemoryStage, preloadMemoryStage } from "./lazy-stage.ts";
export { useTimelineIsEmpty } from "./queries.ts";
