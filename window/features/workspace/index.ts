export { ChatList } from "./chats/chat-list.tsx";
export { IngestCard } from "./cleanup/ingest-card.tsx";
export { LanguageChoice } from "./language-choice.tsx";
export { LibraryStage } from "./records/library-stage.tsx";
export { RecordList } from "./records/record-list.tsx";
export { AttachmentTray } from "./tray/attachment-tray.tsx";
export {
  attachmentIdIn,
  splitReadable,
  stagedAttachmentIds,
  stagedFiles,
} from "./tray/staged-files.ts";
export { releasePreviews, type StagedAttachment } from "./tray/staged-attachment.ts";
export {
  useAttachmentTray,
  type AttachmentTrayState,
  type TrayContent,
} from "./tray/use-attachment-tray.ts";
export { DropZone } from "./upload/drop-zone.tsx";
export { saveToMemory, type SaveOptions } from "./upload/save-to-memory.ts";
