export {
  decisionNote,
  DENY_MESSAGE,
  kindLabel,
  permissionLines,
  titleOf,
  verdictOf,
  waitingLabel,
  type Verdict,
} from "./approvals/approval-view.ts";
export { Json } from "./approvals/json.tsx";
export { PermissionList } from "./approvals/permission-list.tsx";
export { revealMarks } from "./approvals/reveal-marks.ts";
export {
  canArchiveSession,
  isSessionArchived,
  sessionArchiveMutationFilters,
  useSessionArchivePending,
  useSetSessionArchived,
} from "./archive.ts";
export { askDeleteSession, chatTitle } from "./delete-chat.ts";
export {
  agentRunState,
  EMPTY_AGENT_RUN,
  sessionSendBlock,
  type AgentRunState,
} from "./run-state.ts";
export { pickCwd, rememberCwd, useRecentCwds } from "./working-folders.ts";
export type { OutputOp } from "./outputs/file-changes.ts";
export {
  editsOf,
  outputsOfTool,
  tallyOutputs,
  uniqueOutputs,
  type FileEdit,
  type OutputFile,
  type WorkingFolder,
} from "./outputs/outputs.ts";
export { canReveal, reveal } from "./outputs/reveal.ts";
export {
  indexSavedAttachments,
  indexSavedOutputs,
  type SavedIndex,
} from "./outputs/saved-files.ts";
export { useOutputCount } from "./outputs/use-output-count.ts";
export {
  hasResult,
  oncePerItem,
  resultOf,
  shownOutput,
  textIn,
  toolBaseName,
  type Fields,
} from "./tool-calls.ts";
