export {
  announcementRoutes,
  LOCALE_HEADER,
  MAX_DURATION_MS,
  PublishedAnnouncement,
  REGION_HEADER,
  transcribeRoutes,
  TranscriptionState,
  UploadTarget,
  verifyRoutes,
} from "./backend.ts";
export {
  BackupIssue,
  BackupProfile,
  BackupSummary,
  BackupTheme,
  type BackupPreview,
  type BackupRestored,
  type BackupResult,
} from "./backup.ts";
export {
  bridge,
  DEFAULT_PROFILE,
  type AvailableUpdate,
  type Bridge,
  type BridgeAnswers,
  type BridgePush,
  type BridgeRequest,
  type CloseAction,
  type DesktopState,
  type Profile,
  type ProfileList,
  type Purpose,
  type SecureStorageStatus,
  type ServerInfo,
  type UpdateState,
  type VerifyStatus,
} from "./bridge.ts";
export { ClaimItem, EvidenceItem, InferenceInfo } from "./claims.ts";
export { CleanEngine } from "./clean-engine.ts";
export {
  CliImportItem,
  CliProject,
  CliScanProgress,
  CliScanSource,
  CliSessionItem,
  CliSessionKind,
  cliSessionRoutes,
} from "./cli-sessions.ts";
export {
  DictionaryCandidate,
  DictionaryCard,
  dictionaryRoutes,
  DictionarySource,
} from "./dictionary.ts";
export { ExportBundle, exportRoutes, ExportScope, saveFileRoute } from "./export.ts";
export {
  Binding,
  Connection,
  ExternalClient,
  ExternalPermissions,
  externalToolRoutes,
} from "./external-tools.ts";
export {
  archiveNameOf,
  FILE_KINDS,
  fileKindOf,
  type FileGroup,
  type FileKind,
} from "./file-kinds.ts";
export { ClusterPlace, NodeDetail, RelationHistory } from "./graph-detail.ts";
export {
  DiscoveryItem,
  EntityAttention,
  GraphEdge,
  GraphMemoryDot,
  GraphNode,
  GraphView,
} from "./graph-items.ts";
export {
  GraphLinkModel,
  GraphLinkPreview,
  GraphLinkResult,
  GraphLinkStatus,
  RejectInferenceResult,
  TopicMergeSuggestion,
} from "./graph-link.ts";
export {
  GraphCluster,
  GraphClusterResponse,
  GraphOverviewNode,
  GraphOverviewResponse,
  GraphResponse,
  graphRoutes,
  GraphSearchHit,
} from "./graph.ts";
export { EntityProfile, GraphReview, growthRoutes } from "./growth.ts";
export {
  INGEST_TEXT_MEDIA,
  IngestSourceRef,
  IngestItem,
  IngestProgress,
  IngestResponse,
  ingestRoutes,
  SessionIngestRequest,
  SessionIngestResponse,
  SessionTurn,
  UPLOAD_LIMITS,
  UPLOAD_PENDING_TTL_MS,
  UploadItem,
  UploadResponse,
} from "./ingest.ts";
export {
  DEFAULT_API_URL,
  MAKER_SITES,
  PLOVIK_ENDPOINT,
  PLOVIK_STAGING_HOSTS,
  REGION,
  type Region,
  SUPPORT_EMAIL,
  SUPPORT_MAILTO,
  UPDATE_FEED,
} from "./maker.ts";
export { LibraryStatus, memoryRoutes, MergeCandidateItem, RunItem } from "./memory.ts";
export {
  NOTIFICATION_SUBJECTS,
  type NotificationChange,
  type NotificationChannel,
  type NotificationContext,
  type NotificationCounts,
  type NotificationData,
  type NotificationItem,
  type NotificationKind,
  type NotificationNavigation,
  type NotificationOpening,
  type NotificationPage,
  type NotificationPreferences,
  type NotificationRecord,
  type NotificationRefusal,
  type NotificationTarget,
} from "./notifications.ts";
export {
  plovikConnectorRoutes,
  PlovikConnectorStatus,
  PlovikImportReceipt,
  PlovikMeetingDetail,
  PlovikMeetingListItem,
  PlovikMeetingPackage,
  plovikMeetingRoutes,
  PlovikOwner,
  PlovikPairing,
  PlovikPendingConfirmed,
  PlovikPendingRejected,
  PlovikReport,
} from "./plovik.ts";
export {
  type AnswerOf,
  type BodyOf,
  buildPath,
  type CheckedBody,
  type CheckedQuery,
  Cursor,
  defineRoute,
  ErrorBody,
  Ok,
  paged,
  type PathParameter,
  type QueryOf,
  type RouteDefinition,
} from "./route.ts";
export { routes } from "./routes.ts";
export {
  CliOriginRef,
  ConnectionState,
  type ExtractFailKind,
  ExtractFailKindSchema,
  ExtractStatus,
  PipelineStep,
  SourceChunk,
  SourceDetail,
  SourceExtractStatus,
  SourceListItem,
  WaitReason,
} from "./source-items.ts";
export {
  DeletionImpact,
  DeletionMode,
  PreviewSheet,
  ACTIVITY_RECORDS,
  SourceActivity,
  SourceKind,
  SourcePreview,
  sourceRoutes,
  SourceStatusResponse,
  WipeResult,
} from "./sources.ts";
export {
  BoundTimelineItem,
  FloatingCluster,
  IntervalItem,
  TimelineBucket,
  TimelineBucketsResponse,
  TimelineDetail,
  TimelineItem,
  TimelineResponse,
  timelineRoutes,
} from "./timeline.ts";
export { uploadExtensionOf, uploadRejectionOf } from "./upload-rejection.ts";
