export { cleanUpAfterDeletion, type CleanupWarning } from "./originals/clean-up.ts";
export { sanitizeForJson } from "./chunks/sanitize.ts";
export {
  CHUNK_UNITS,
  chunkStructured,
  type ChunkUnit,
  type StructuredChunk,
} from "./chunks/chunking.ts";
export {
  loadChunks,
  persistChunks,
  persistLongText,
  retireChunkVersion,
  type PersistedChunk,
  type PersistOptions,
} from "./chunks/chunks.ts";
export { contentHashOf } from "./content-hash.ts";
export {
  conversationBody,
  conversationHeader,
  formatLocal,
  localDate,
  turnText,
} from "./conversations/conversation-text.ts";
export { extensionOf, mimeOf, stemOf } from "./files/file-names.ts";
export { buildPreview, parseUpload, probeDurationMs, type UploadFile } from "./files/file-tasks.ts";
export { pipelineMessages } from "./messages.ts";
export { displayTitle, fileNameOf } from "./record-names.ts";
export {
  blobPath,
  holdBlobs,
  isBlobHeld,
  readBlob,
  releaseBlobs,
  removeTemporaryBlobs,
  saveBlob,
  saveBlobFile,
  wipeBlobs,
} from "./originals/originals.ts";
export type { ParsedDoc, ParseResult } from "./files/parse-file.ts";
export type { FilePreview } from "./files/preview.ts";
export {
  createSource,
  detectDocFormat,
  noteCapture,
  type SourceKind,
  type SourceMeta,
} from "./sources.ts";
export {
  ASSISTANT_SPEAKERS,
  lacksLabel,
  speakerRoleOf,
  USER_SPEAKER,
} from "./conversations/speakers.ts";
export {
  addTally,
  chunkedHashOf,
  isTextPartial,
  cliOriginOf,
  commitSessionPending,
  extractViewOf,
  sessionOf,
  stampExtracted,
  stampFailed,
  summaryOf,
  tallyOf,
  tallyStored,
  writeChunkedHash,
  writeCliOrigin,
  writeExtractView,
  writeGeneratedTitle,
  writeSession,
  zeroTally,
  type CliOrigin,
  type ExtractViewStat,
  type IngestTally,
  type SessionCursor,
} from "./statistics.ts";
export { tableHeadView } from "./files/table-view.ts";
export {
  transcriptDoc,
  turnOffsetsOf,
  type Transcript,
  type TranscriptSentence,
} from "./conversations/transcripts.ts";
export { pictureForModel, uprightJpeg } from "./originals/pictures.ts";
export {
  ensureThumb,
  setImageThumbnailer,
  thumbOf,
  thumbPathFor,
  type ImageThumbnailer,
} from "./originals/thumbnails.ts";
export {
  readTranscript,
  setTranscriber,
  transcribeSource,
  transcriptionAvailable,
  transcriptionState,
  transcriptionUnavailableText,
  type Transcriber,
  type TranscriptionState,
  type TranscriptionStatus,
} from "./conversations/transcription.ts";
export { readCodexTitles, type CodexTitles } from "./cli-sessions/codex.ts";
export {
  defaultCliRoots,
  listCliSessionFiles,
  parseCliSessionFile,
  type CliRoots,
} from "./cli-sessions/session-files.ts";
export {
  CLI_ASSISTANT_SPEAKER,
  cliSessionFilename,
  type CliSession,
} from "./cli-sessions/session.ts";
export { joinTurns } from "./conversations/join-turns.ts";
