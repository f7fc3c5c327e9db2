export { localDay, normalizeEventTime, referenceDateOf } from "./event-time.ts";
export { publishRun, type WindowPublishOutcome } from "./publish-run.ts";
export type { Run, RunFailKind, RunParams } from "./run.ts";
export {
  cancelRun,
  completeRun,
  createRun,
  failRun,
  markInterruptedOnBoot,
  markWaiting,
  recordRunEngine,
  recoverRun,
  requireRun,
  runEngine,
  startRun,
  type NewRun,
} from "./run-states.ts";
export { stageWindow } from "./stage-window.ts";
export {
  stagedWindowOf,
  type StagedAsset,
  type StagedEdge,
  type StagedEvent,
  type StagedQuote,
  type StagedWindow,
} from "./staged-window.ts";
