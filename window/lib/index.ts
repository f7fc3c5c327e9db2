import "./bridge.ts";

export { api, apiForm, ApiError, buildPath, buildUrl, type CallOptions } from "./api.ts";
export { getBootDesktopState, setBootDesktopState, useDesktopState } from "./desktop-state.ts";
export { errorTextFor } from "./error-codes.ts";
export { technicalErrorDetails } from "./error-details.ts";
export {
  classifyErrorState,
  errorText,
  processingErrorSummary,
  type ErrorStateKind,
} from "./error-text.ts";
export {
  HarnessClient,
  HarnessRpcError,
  SnapshotStore,
  type FollowOptions,
  type HarnessClientOptions,
} from "./harness/index.ts";
export {
  ensureIngestTracked,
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
export {
  getLocale,
  i18n,
  initLocale,
  intlLocale,
  localeHeaders,
  setLocale,
  useLocale,
} from "./locale.ts";
export { useProfiles } from "./profiles.ts";
export { queryClient } from "./query-client.ts";
export { queryKeys } from "./query-keys.ts";
export { getServerInfo, harness, setServerInfo } from "./server-info.ts";
export { Store, useStore } from "./store.ts";
export { initTheme, useTheme, type Theme, type ThemePreference } from "./theme.ts";
export { ACCEPTED_TYPES, classifyUpload, UPLOAD_ACCEPT, type UploadClass } from "./upload-types.ts";
