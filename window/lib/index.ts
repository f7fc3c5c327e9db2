import "./bridge.ts";

export {
  agentLabel,
  cleanEngineOf,
  clearModelPrefsForProvider,
  getAgentPref,
  getModelPref,
  setAgentPref,
  setModelPref,
  useAgentPref,
  useModelPref,
  type ModelPreference,
  withoutVendor,
} from "./agent-preferences.ts";
export {
  isHarnessStarting,
  readModelPrefs,
  refreshModelCatalog,
  saveModelPrefs,
  refreshSessionLists,
  sessionListRefresh,
  useAgentSessions,
  useAllAgentModels,
  useEffectiveDefaultModel,
  useSkills,
  useAgentModels,
  useAgents,
  useAllAgentSessions,
  useModelPrefs,
  useProviders,
} from "./agent-queries.ts";
export {
  api,
  apiForm,
  ApiError,
  refusalCode,
  isNotFound,
  nullIfGone,
  apiResponse,
  buildUrl,
  serverOutOfReach,
  type CallOptions,
} from "./api.ts";
export { attachIngest, attachmentAsFile, type IngestOutcome } from "./attachments.ts";
export { avatarInitial, fileToAvatar } from "./avatar.ts";
export {
  applyDesktopState,
  getBootDesktopState,
  setBootDesktopState,
  useDesktopState,
  useSetIdentity,
} from "./desktop-state.ts";
export { errorTextFor } from "./error-codes.ts";
export { technicalErrorDetails } from "./error-details.ts";
export {
  classifyErrorState,
  explanationOf,
  errorText,
  processingErrorSummary,
  type ErrorStateKind,
} from "./error-text.ts";
export {
  attachmentRef,
  fileTabId,
  fileTabsOf,
  formatFileRef,
  outputRef,
  parseFileRef,
  sourceRef,
  withTab,
  type FileRef,
  type FileTab,
} from "./file-refs.ts";
export {
  downloadUrl,
  previewUpload,
  revealInFolder,
  saveFile,
  sourceFileUrl,
  sourcePreview,
  sourceThumbUrl,
  useWorkspaceTree,
  workspaceFileAsFile,
} from "./files.ts";
export {
  applyAgentSessionHeader,
  endFollowedSessions,
  retryAgentSession,
  isSessionGone,
  useAgentSession,
} from "./followed-sessions.ts";
export { formatHit, parseHit, type Hit, type Span } from "./evidence-hit.ts";
export {
  formatBytes,
  formatClock,
  formatDate,
  formatDateTime,
  formatDuration,
  formatPreciseDuration,
  formatRelativeDay,
  formatShortDate,
  formatTokens,
  formatWordCount,
} from "./format.ts";
export {
  getGroupPrefs,
  setGroupName,
  setGroupOrder,
  toggleGroupCollapsed,
  ungroupCwd,
  useGroupPrefs,
  type GroupPreferences,
} from "./group-preferences.ts";
export {
  HarnessClient,
  HarnessRpcError,
  SnapshotStore,
  type FollowOptions,
  type HarnessClientOptions,
} from "./harness/index.ts";
export {
  ensureIngestTracked,
  forgetIngestJobs,
  setIngestProgress,
  trackIngestJob,
  useIngestProgress,
  useIngestProgressOf,
} from "./ingest-tracking.ts";
export {
  commitUpload,
  discardUpload,
  ingestSession,
  isWaitingNetwork,
  progressPercent,
  retrySource,
  retrySources,
  uploadFiles,
  waitForIngest,
} from "./ingest.ts";
export { sourceActivity, wipeAllMemory } from "./library-calls.ts";
export { lanes } from "./lanes.ts";
export {
  conversationOpening,
  inWindowLanguage,
  isConversationHeader,
  pictureOpening,
  shownQuote,
  speakerName,
  USER_SPEAKER,
} from "./stored-openings.ts";
export { websiteLegalLinks } from "./legal-links.ts";
export { diffLines, diffStats, unifiedToLines, type DiffLine } from "./line-diff.ts";
export {
  addTexts,
  getLocale,
  i18n,
  initLocale,
  intlLocale,
  loadLocale,
  localeHeaders,
  setLocale,
  useLocale,
} from "./locale.ts";
export { isOffline, networkStore, useNetwork, type Network } from "./network.ts";
export {
  absolutePath,
  basenameOf,
  cwdLabel,
  relativeToCwd,
  revealLabel,
  shortCwd,
  tildeCwd,
} from "./paths.ts";
export {
  openLibraryId,
  resetLibraryQueries,
  useIsSwitchingProfile,
  useProfileMutation,
  useProfiles,
  profileLabel,
  useProfileSwitch,
  useSwitchProfile,
} from "./profiles.ts";
export { pause } from "./pause.ts";
export { queryClient, readFailedAgain } from "./query-client.ts";
export { queryKeys } from "./query-keys.ts";
export { useSecureStorage } from "./secure-storage.ts";
export { getServerInfo, harness, setServerInfo } from "./server-info.ts";
export { reducedMotion } from "./reduced-motion.ts";
export { invalidateAfterIngest, refreshMemoryViews } from "./refreshing.ts";
export { refreshWaitingStatuses, useSourceStatus, type SourceStatuses } from "./source-status.ts";
export { Store, useStore } from "./store.ts";
export { readStored, useStored, writeStored } from "./stored.ts";
export { initTheme, useTheme, type Theme, type ThemePreference } from "./theme.ts";
export { classifyUpload, uploadAccept, type UploadClass } from "./upload-types.ts";
export { useRelativeDay, useToday } from "./today.ts";
export { useUpdateState, useUpdateStep } from "./update-state.ts";
export { useFailure } from "./use-failure.ts";
