import { reproject, withMemoryTx } from "#memory";
import {
  newId,
  type Assertion,
  type ContributionRecord,
  type EvidenceRecord,
  type SourceRecord,
  type SqliteStoreImpl,
} from "#store";
import type { MemoryKind } from "#vocabulary";
import { sampleChunk, sampleContribution, sampleEvidence, sampleSource } from "./records.ts";

type Sample = {
  /** Of an earlier sample: the memory that this one also supports. */
  memoryId?: string;
  memoryKind?: MemoryKind;
  /** A record that is there already is quoted from a new passage. */
  source?: Partial<SourceRecord>;
  /** The passage; without one it is the quote alone. */
  content?: string;
  quote?: string;
  contribution?: Partial<ContributionRecord>;
  evidence?: Partial<EvidenceRecord>;
};

/** A memory as extraction leaves it: a record, a passage of it, and an assertion quoted from there. */
export function remember(store: SqliteStoreImpl, says: Partial<Assertion>, sample: Sample = {}) {
  const { memoryKind = "node", memoryId = newId(memoryKind) } = sample;
  const quote = sample.quote ?? says.description ?? says.body ?? says.name ?? says.title ?? "…";
  const content = sample.content ?? quote;
  const source = sampleSource(sample.source);
  const { sourceId } = source;
  if (!store.sources.get(sourceId)) store.sources.insert(source);
  const ordinal = store.chunks.listBySource(sourceId).length;
  const chunk = sampleChunk({ sourceId, ordinal, content });
  store.chunks.insertMany([chunk]);

  const at = content.indexOf(quote);
  const evidence = sampleEvidence({
    memoryKind,
    memoryId,
    sourceId,
    contentVersion: 1,
    chunkId: chunk.chunkId,
    span: at < 0 ? null : [at, at + quote.length],
    quote,
    ...sample.evidence,
  });
  const { contribId, evidenceId } = evidence;
  const assertion: Assertion = {
    evidenceIds: [evidenceId],
    assertedBy: "author",
    attributionBasis: "explicit",
    evidenceLevel: "direct",
    ...says,
  };
  // Later samples are newer, so that a memory's claims keep the order in which the test made them.
  const createdAt = new Date(Date.UTC(2026, 2, 1, 8, 0, store.changes.currentRevision()));
  const place = {
    memoryKind,
    memoryId,
    contribId,
    sourceId,
    contentVersion: 1,
    createdAt: createdAt.toISOString(),
  };
  store.contributions.insert(sampleContribution({ ...place, assertion, ...sample.contribution }));
  store.evidence.insertMany([evidence]);
  withMemoryTx(store, "sample", (changes) =>
    reproject(store, memoryKind, memoryId, "sample", changes),
  );
  return { memoryId, contribId, evidenceId, sourceId, chunkId: chunk.chunkId };
}
