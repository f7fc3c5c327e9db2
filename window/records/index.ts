export { IngestCard } from "./cleanup/ingest-card.tsx";
export { useRetryAll } from "./cleanup/use-retry-all.ts";
export {
  isConversationSource,
  sourceKindLabel,
  sourceStatus,
  type SourceStatus,
} from "./labels.ts";
export { hasPicture, releasePreviews, type StagedAttachment } from "./tray/staged-attachment.ts";
export {
  attachmentIdIn,
  splitReadable,
  stagedAttachmentIds,
  stagedFiles,
} from "./tray/staged-files.ts";
export {
  isForMemory,
  tray,
  useAttachmentTray,
  type AttachmentTrayState,
  type TrayContent,
  type TrayMode,
} from "./tray/tray.ts";
export { saveToMemory, type SaveOptions } from "./upload/save-to-memory.ts";
export { SOURCE_KINDS, useNoRecords, useSources, type SourceKindFilter } from "./use-sources.ts";
