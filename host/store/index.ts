export type { DeletionMode, SqliteAdminStore, WipeCounts } from "./removal/admin.ts";
export type { SourceDeletionImpact } from "./removal/impact.ts";
export { emptyChanged, type ChangedIds, type ChangeRecord } from "./provenance/changes.ts";
export type { ChunkPage, SqliteChunkStore } from "./records/chunks.ts";
export { fromBool, parseJson, placeholders, toBool, toJson } from "./sql/columns.ts";
export type { Assertion, ContributionRecord, MemoryRef } from "./provenance/contributions.ts";
export { DELETED_SOURCE_QUOTE } from "./removal/deleted-source.ts";
export type {
  DictionaryCandidate,
  DictionaryEntry,
  DictionaryEntryInput,
} from "./dictionary/dictionary-entries.ts";
export type { ReviewOccurrence, SourceReviewStatus } from "./dictionary/dictionary-review.ts";
export { anyCase, holdsText } from "./sql/any-case.ts";
export { openDatabase } from "./sql/driver.ts";
export type {
  SqlDatabase,
  SqlInput,
  SqlParameters,
  SqlRow,
  SqlStatement,
  SqlValue,
  Synchronous,
} from "./sql/driver.ts";
export type { CachedEmbedding } from "./search/embeddings.ts";
export type { MemoryListQuery, MemoryPage, MemoryPageCursor } from "./memories/event-pages.ts";
export type { EvidenceRecord, MemorySources, QuotedSpan } from "./provenance/evidence.ts";
export type {
  EdgeEndsRecord,
  EdgeRecord,
  GraphAuditEvent,
  KnownName,
  NodeInput,
  NodeRecord,
} from "./memories/graph-records.ts";
export type { NodeQuery } from "./memories/graph.ts";
export {
  deriveRelationId,
  fingerprintOf,
  newId,
  nowAfter,
  nowIso,
  sha256,
  shortHash,
} from "./ids.ts";
export type {
  EventSourceRef,
  MemoryEventInput,
  MemoryEventRecord,
} from "./memories/memory-event-records.ts";
export type { EventOutline, TimelineQuery } from "./memories/memory-events.ts";
export type { MergeCandidate } from "./memories/merges.ts";
export { nameShingles } from "./memories/names.ts";
export {
  migrate,
  openDb,
  SCHEMA_VERSION,
  SchemaIncompatibleError,
  schemaMessages,
  storedVersion,
} from "./open.ts";
export { settingsThat, type SettingKey } from "./setting-keys.ts";
export type { PlovikMeetingState, PlovikRevisionRecord } from "./records/plovik.ts";
export type { OperationSnapshot, Redaction } from "./provenance/privacy.ts";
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
} from "./search/retrieval.ts";
export { RETRIEVAL_DIMENSIONS } from "./schema/retrieval-schema.ts";
export { dropTriggers } from "./schema/upgrade.ts";
export type {
  LocalIdRecord,
  RunRecord,
  VerificationDecision,
  VerificationRecord,
  WindowRecord,
} from "./records/run-records.ts";
export type { SearchHit, SearchPage, SearchPageOptions } from "./search/search.ts";
export { decodeSourceCursor, encodeSourceCursor } from "./records/source-cursor.ts";
export type {
  ChunkAnchor,
  ChunkRecord,
  Coverage,
  PipelineStats,
  SourceCapture,
  SourceRecord,
  TitleChange,
} from "./records/source-records.ts";
export type { SourceListKind, SourceQuery } from "./records/sources.ts";
export { openSnapshot } from "./snapshot.ts";
export { createSqliteStore, SqliteStoreImpl } from "./store.ts";
export type { PlacedQuote, QuoteChange } from "./removal/stored-quotes.ts";
export type { ClusterState } from "./memories/structure.ts";
export type { TagOrigin, TagRecord, TagUsage } from "./records/tags.ts";
export { endOfPlainSearch, plainPhrase } from "./search/plain-text.ts";
export {
  buildMatchExpression,
  countHits,
  holdsAll,
  isNoiseAlone,
  joinedNames,
  minHitsRequired,
  tokenize,
  tokenizeForIndex,
  tokenizeQuery,
} from "./search/tokenizer.ts";
export type { VersionRecord } from "./provenance/versions.ts";
export { finishErasure } from "./removal/erasure.ts";
