import { messages } from "#language";
import {
  reprojectMany,
  samePassage,
  withMemoryTx,
  type ChangeAccumulator,
  type MemoryTxResult,
} from "#memory";
import { failRun, stagedWindowOf, type StagedQuote } from "#publishing";
import { nowIso, type ChunkRecord, type MemoryRef, type SqliteStoreImpl } from "#store";
import { normalizeForMatch } from "#text";
import { findMemory } from "../memory.ts";
import { managingMessages } from "../texts.ts";
import { redactMemories } from "./redact-memories.ts";
import { overlap, redactText, spanAfterRedaction, TOMBSTONE, wholeSpan } from "./tombstone.ts";

/**
 * A span of a chunk's text, a node's description or an event's body, in UTF-16 code units; the end doesn't
 * belong to it.
 */
export type RedactionTarget = {
  kind: "chunk" | "node" | "event";
  id: string;
  start: number;
  end: number;
};

type Span = [from: number, to: number];

type Quoting = MemoryRef & { contribId: string };

/** The span that went, and the memories that are to be computed anew. */
type Redacted = { span: Span; memories: MemoryRef[] };

/**
 * Removes a span of text for good, from a record together with every quotation of it; only its position is
 * remembered. False when there is no such target.
 */
export function redactSpan(
  store: SqliteStoreImpl,
  { kind, id, start, end }: RedactionTarget,
): MemoryTxResult<boolean> {
  return store.transaction(() => {
    const sourceId = kind === "chunk" && store.chunks.get(id)?.sourceId;
    if (sourceId) endReading(store, sourceId);
    return withMemoryTx(store, `redact:${kind}:${id}`, (changes) => {
      const redacted =
        kind === "chunk"
          ? redactRecord(store, id, [start, end], changes)
          : redactMemory(store, kind, id, [start, end]);
      if (!redacted) return false;
      const [from, to] = redacted.span;
      store.privacy.addRedaction({
        targetKind: kind,
        targetId: id,
        spanStart: from,
        spanEnd: Math.max(to, from + 1),
        actor: "user",
        createdAt: nowIso(),
      });
      reprojectMany(store, redacted.memories, "redact", changes);
      store.erasure.request(kind === "chunk" ? ["chunk", "node", "event"] : [kind]);
      store.afterCommit(() => store.erasure.begin());
      return true;
    });
  });
}

/** Removes the span from every contribution to the memory, at the same offsets in each text. */
function redactMemory(
  store: SqliteStoreImpl,
  memoryKind: "node" | "event",
  memoryId: string,
  span: Span,
): Redacted | null {
  if (!findMemory(store, memoryKind, memoryId)) return null;
  const field = memoryKind === "node" ? "description" : "body";
  for (const { contribId, assertion } of store.contributions.listByMemory(memoryKind, memoryId)) {
    const text = assertion[field];
    if (typeof text !== "string") continue;
    const redacted = { ...assertion, [field]: redactText(text, ...span) };
    store.contributions.updateAssertion(contribId, redacted, nowIso());
  }
  const memory = { memoryKind, memoryId };
  store.admin.forgetHistory(memory);
  return { span, memories: [memory] };
}

function redactRecord(
  store: SqliteStoreImpl,
  chunkId: string,
  wanted: Span,
  changes: ChangeAccumulator,
): Redacted | null {
  const chunk = store.chunks.get(chunkId);
  if (!chunk) return null;
  const span = wholeSpan(chunk.content, ...wanted);
  const staged = stagedQuotes(store, chunk.sourceId);
  const quoted = redactChunk(store, chunk, span, staged, changes);
  for (const [other, passage] of samePassages(store, chunk, span)) {
    quoted.push(...redactChunk(store, other, passage, staged, changes));
  }
  const removed = chunk.content.slice(...span);
  if (!chunk.sourceId || !removed.trim()) return { span, memories: quoted };
  const contribIds = new Set(quoted.map(({ contribId }) => contribId));
  const told = redactMemories(store, chunk.sourceId, removed, contribIds);
  return { span, memories: [...quoted, ...told] };
}

/** Ends runs that are still working on the old text, since they would store it again. */
function endReading(store: SqliteStoreImpl, sourceId: string): void {
  for (const { runId, status } of store.runs.listRunsBySource(sourceId)) {
    if (status === "running") failRun(store, runId, messages(managingMessages).redactedMeanwhile);
  }
}

/** Where the span stands in earlier texts of the record, of which the quoted parts are kept. */
function samePassages(
  store: SqliteStoreImpl,
  { sourceId, contentVersion, content }: ChunkRecord,
  span: Span,
): [ChunkRecord, Span][] {
  if (!sourceId || span[0] === span[1]) return [];
  return store.chunks
    .listOtherVersions(sourceId, contentVersion)
    .flatMap((chunk): [ChunkRecord, Span][] => {
      const passage = samePassage(content, span, chunk.content);
      return passage ? [[chunk, passage]] : [];
    });
}

/** Returns the contributions that quote the removed text. */
function redactChunk(
  store: SqliteStoreImpl,
  { chunkId, sourceId, content, anchor }: ChunkRecord,
  redacted: Span,
  staged: readonly StagedQuote[],
  changes: ChangeAccumulator,
): Quoting[] {
  store.chunks.rewriteContent(chunkId, redactText(content, ...redacted));
  changes.add({ chunkIds: [chunkId], sourceIds: sourceId ? [sourceId] : [] });
  const memories: Quoting[] = [];
  // The model's own wordings of what it has quoted from the removed text.
  const removedQuotes = staged
    .filter(({ parts }) =>
      parts.some((part) => part.chunkId === chunkId && overlap(part.span, redacted)),
    )
    .map(({ quote }) => quote);
  for (const evidence of store.evidence.listByChunk(chunkId)) {
    const { evidenceId, memoryKind, memoryId, contribId, span, quote } = evidence;
    if (!span) continue;
    store.evidence.moveSpan(evidenceId, spanAfterRedaction(span, redacted));
    if (!overlap(span, redacted)) continue;
    store.evidence.scrubQuote(evidenceId, TOMBSTONE);
    changes.add({ evidenceIds: [evidenceId] });
    memories.push({ memoryKind, memoryId, contribId });
    if (quote) removedQuotes.push(quote);
  }
  if (!sourceId) return memories;

  const chunks = store.chunks.listBySource(sourceId);
  const words = quoteCleaner(chunks, content, redacted, removedQuotes);
  const headings = chunks.flatMap(({ anchor: { path = [] } }) => path);
  // A meeting calls its speakers otherwise than its text does.
  if (anchor.speaker && content.trimStart().startsWith(anchor.speaker)) {
    headings.push(anchor.speaker);
  }
  for (const heading of new Set(headings)) {
    const cleaned = words(heading);
    if (cleaned === heading) continue;
    const at = content.lastIndexOf(heading, redacted[1] - 1);
    const rest = at < 0 ? cleaned : redactText(heading, redacted[0] - at, redacted[1] - at);
    store.privacy.replaceHeading(sourceId, heading, rest);
  }
  store.privacy.changeQuotes(sourceId, {
    words,
    placed: (quote) => {
      if (quote.chunkId !== chunkId) return quote;
      const span = spanAfterRedaction(quote.span, redacted);
      return { ...quote, span, quote: overlap(quote.span, redacted) ? TOMBSTONE : quote.quote };
    },
  });
  return memories;
}

/** All quotes in the stored answers of a record's runs. */
function stagedQuotes(store: SqliteStoreImpl, sourceId: string | null): StagedQuote[] {
  if (!sourceId) return [];
  return store.runs
    .listRunsBySource(sourceId)
    .flatMap(({ runId }) => store.runs.listWindows(runId))
    .flatMap((window) => stagedWindowOf(window) ?? [])
    .flatMap(({ assets, edges, events }) => [...assets, ...edges, ...events])
    .flatMap(({ quotes }) => quotes);
}

/** Takes the removed text out of quotations, but not out of those that still stand in the record. */
function quoteCleaner(
  chunks: readonly ChunkRecord[],
  before: string,
  redacted: Span,
  removedQuotes: readonly string[],
): (quote: string) => string {
  const removed = before.slice(...redacted);
  const removedWords = normalizeForMatch(removed);
  const wordsBefore = normalizeForMatch(before);
  const wordsAfter = normalizeForMatch(redactText(before, ...redacted));
  const gone = new Set(removedQuotes.map(normalizeForMatch));
  return (quote) => {
    const words = normalizeForMatch(quote);
    const isCut = wordsBefore.includes(words) && !wordsAfter.includes(words);
    const isConcerned = isCut || gone.has(words) || (removedWords && words.includes(removedWords));
    if (!isConcerned || chunks.some(({ content }) => content.includes(quote))) return quote;
    return removed && quote.includes(removed) ? quote.replaceAll(removed, TOMBSTONE) : TOMBSTONE;
  };
}
