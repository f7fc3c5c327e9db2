export type { DeletionMode, SourceDeletionImpact, SqliteAdminStore, WipeCounts } from "./admin.ts";
export { emptyChanged, type ChangedIds, type ChangeRecord } from "./changes.ts";
export type { ChunkPage, SqliteChunkStore } from "./chunks.ts";
export { fromBool, parseJson, placeholders, toBool, toJson } from "./columns.ts";
export type { Assertion, ContributionRecord, MemoryRef } from "./contributions.ts";
export { DELETED_SOURCE_QUOTE } from "./deleted-source.ts";
export type {
  DictionaryCandidate,
  DictionaryEntry,
  DictionaryEntryInput,
} from "./dictionary-entries.ts";
export type { ReviewOccurrence, SourceReviewStatus } from "./dictionary-review.ts";
export { openDatabase } from "./driver.ts";
export type {
  SqlDatabase,
  SqlInput,
  SqlParameters,
  SqlRow,
  SqlStatement,
  SqlValue,
  Synchronous,
} from "./driver.ts";
export type { CachedEmbedding } from "./embeddings.ts";
export type { MemoryListQuery, MemoryPage, MemoryPageCursor } from "./event-pages.ts";
export type { EvidenceRecord, MemorySources } from "./evidence.ts";
export type {
  EdgeRecord,
  GraphAuditEvent,
  KnownName,
  NodeInput,
  NodeRecord,
} from "./graph-records.ts";
export type { NodeQuery } from "./graph.ts";
export { deriveRelationId, fingerprintOf, newId, nowIso, sha256, shortHash } from "./ids.ts";
export type {
  EventSourceRef,
  MemoryEventInput,
  MemoryEventRecord,
} from "./memory-event-records.ts";
export type { TimelineQuery } from "./memory-events.ts";
export type { MergeCandidate } from "./merges.ts";
export { nameShingles } from "./names.ts";
export { migrate, openDb, SchemaIncompatibleError, schemaMessages, storedVersion } from "./open.ts";
export type { PlovikMeetingState, PlovikRevisionRecord } from "./plovik.ts";
export type { OperationSnapshot, Redaction } from "./privacy.ts";
export {
  chmodPrivate,
  chmodSqlitePrivate,
  libraryFiles,
  mkdirPrivate,
  writeFilePrivate,
} from "./private-files.ts";
export {
  dbPathFor,
  getStoreProvider,
  SqliteStoreProvider,
  type ProbeResult,
  type RebuildResult,
} from "./provider.ts";
export type {
  RetrievalChange,
  RetrievalKind,
  RetrievalUnit,
  RetrievalVectorRow,
} from "./retrieval.ts";
export { RETRIEVAL_DIMENSIONS } from "./retrieval-schema.ts";
export type {
  LocalIdRecord,
  RunRecord,
  VerificationDecision,
  VerificationRecord,
  WindowRecord,
} from "./run-records.ts";
export {
  sampleChunk,
  sampleContribution,
  sampleEdge,
  sampleEvent,
  sampleEvidence,
  sampleNode,
  sampleRun,
  sampleSource,
} from "./sample-records.ts";
export type { SearchHit, SearchPage, SearchPageOptions } from "./search.ts";
export { decodeSourceCursor, encodeSourceCursor } from "./source-cursor.ts";
export type {
  ChunkAnchor,
  ChunkRecord,
  Coverage,
  PipelineStats,
  SourceCapture,
  SourceRecord,
  TitleChange,
} from "./source-records.ts";
export type { SourceListKind, SourceQuery } from "./sources.ts";
export { openSnapshot } from "./snapshot.ts";
export { createSqliteStore, SqliteStoreImpl } from "./store.ts";
export type { PlacedQuote, QuoteChange } from "./stored-quotes.ts";
export type { ClusterState } from "./structure.ts";
export type { TagOrigin, TagRecord, TagUsage } from "./tags.ts";
export { openTestStore } from "./testing.ts";
export {
  buildMatchExpression,
  countHits,
  minHitsRequired,
  tokenize,
  tokenizeForIndex,
  tokenizeQuery,
} from "./tokenizer.ts";
export type { VersionRecord } from "./versions.ts";
