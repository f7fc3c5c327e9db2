export { anchorKeyOf } from "./anchor.ts";
export { CALL_POLICY_RANK, tighterPolicy } from "./call-policy.ts";
export { ChangeAccumulator } from "./changes.ts";
export { resolveEntity, type EntityMention, type EntityResolution } from "./entity-identity.ts";
export {
  emitIngestJobRecorded,
  emitIngestRecorded,
  emitMemoryCleared,
  emitProcessingFinished,
  onIngestJobRecorded,
  onIngestRecorded,
  onMemoryChanged,
  onMemoryCleared,
  onProcessingFinished,
  type IngestJobRecordedNotice,
  type IngestRecordedNotice,
  type MemoryChangedEvent,
  type ProcessingFinishedNotice,
} from "./notices.ts";
export type { ProjectedClaim, ProjectedFields, Projection, ProjectionInput } from "./projection.ts";
export type { QuoteLocation, QuotePart, Span } from "./quotes/location.ts";
export { locateQuote, quoteLocator, type ChunkText } from "./quotes/locate-quote.ts";
export { DEFAULT_SCOPE, reproject, reprojectMany } from "./reproject.ts";
export { withMemoryTx, type MemoryTxResult } from "./transaction.ts";
export { currentWriteOrigin, withWriteOrigin, type WriteOrigin } from "./write-origin.ts";
