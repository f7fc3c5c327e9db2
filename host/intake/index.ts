export { abortRun, cancelAllRunsForWipe, cancelLiveRuns, liveRunIds } from "./attempts.ts";
export {
  commitDocs,
  queueEntryOf,
  type CommitOptions,
  type CommitResult,
  type CommittedDoc,
} from "./commit-docs.ts";
export { activeRunCount, enqueueRun, enqueueRunNow, type RunRequest } from "./enqueue-run.ts";
export type { IngestJob } from "./job.ts";
export { getJob, hasActiveJobs, startJob } from "./jobs.ts";
export { connectionOf, setWaitingNetwork } from "./network-waits.ts";
export { commitUpload, discardUpload, dropStaleUploads, parkUpload } from "./parked-uploads.ts";
export {
  prepareSessionIngest,
  SessionExtractingError,
  type PreparedSession,
  type SessionToSave,
} from "./prepare-session.ts";
export type { IngestQueueEntry } from "./queue-entry.ts";
export { recoverEntry, type RecoveredEntry } from "./recover-entry.ts";
export {
  planResume,
  planRetries,
  recoverInterruptedRuns,
  runsWithUnfitModel,
  type RetryPlan,
  type RetryRefusal,
} from "./recovery.ts";
export { runEntry, type EntryOutcome } from "./run-entry.ts";
export { dropUnusedOriginals } from "./staged-originals.ts";
export { stageFiles, type StagedItem, type StagedUploadDoc, type Staging } from "./stage-files.ts";
export { summaryLine, type JobCounts } from "./summary-line.ts";
export { importCliSession, type ImportedSession } from "./cli-sessions/import-session.ts";
export { scanProgress, startScan } from "./cli-sessions/scan.ts";
export { PlovikConnector } from "./plovik/connector.ts";
export {
  confirmPlovikPending,
  PlovikPendingError,
  rejectPlovikPending,
} from "./plovik/decisions.ts";
export { importPlovikDelivery } from "./plovik/import-delivery.ts";
export { DEFAULT_MEETING_TITLE } from "./plovik/meeting-text.ts";
export type { PlovikCredentials, PlovikOptions, PlovikTuning } from "./plovik/options.ts";
export { withUnstoredFailure } from "./unstored-failures.ts";
