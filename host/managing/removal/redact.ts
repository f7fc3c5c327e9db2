import { messages } from "#language";
import { reprojectMany, withMemoryTx, type ChangeAccumulator, type MemoryTxResult } from "#memory";
import { failRun } from "#publishing";
import { nowIso, type ChunkRecord, type MemoryRef, type SqliteStoreImpl } from "#store";
import { normalizeForMatch } from "#text";
import { managingMessages } from "../texts.ts";
import { overlap, redactText, spanAfterRedaction, TOMBSTONE, wholeSpan } from "./tombstone.ts";

/** A span of a chunk's text, in UTF-16 code units; the end doesn't belong to it. */
export type RedactionTarget = { kind: "chunk"; id: string; start: number; end: number };

/**
 * Removes a span of a record's text for good, together with every quotation of it; only its position is
 * remembered. False when there is no such chunk.
 */
export function redactSpan(
  store: SqliteStoreImpl,
  { kind, id, start, end }: RedactionTarget,
): MemoryTxResult<boolean> {
  return store.transaction(() => {
    store.afterCommit(() => store.erasure.begin());
    const chunk = store.chunks.get(id);
    if (chunk?.sourceId) endReading(store, chunk.sourceId);
    return withMemoryTx(store, `redact:${kind}:${id}`, (changes) => {
      if (!chunk) return false;
      const [from, to] = wholeSpan(chunk.content, start, end);
      const memories = redactChunk(store, chunk, [from, to], changes);
      for (const [other, span] of samePassages(store, chunk, [from, to])) {
        memories.push(...redactChunk(store, other, span, changes));
      }
      store.privacy.addRedaction({
        targetKind: kind,
        targetId: id,
        spanStart: from,
        spanEnd: Math.max(to, from + 1),
        actor: "user",
        createdAt: nowIso(),
      });
      reprojectMany(store, memories, "redact", changes);
      return true;
    });
  });
}

/** A run that has the old text in its hands would write it down again. */
function endReading(store: SqliteStoreImpl, sourceId: string): void {
  for (const { runId, status } of store.runs.listRunsBySource(sourceId)) {
    if (status === "running") failRun(store, runId, messages(managingMessages).redactedMeanwhile);
  }
}

type Span = [from: number, to: number];

/** How many characters on either side tell a passage from others with the same words. */
const CONTEXT = 20;

/** Where the span stands in earlier texts of the record, of which the quoted parts are kept. */
function samePassages(
  store: SqliteStoreImpl,
  { sourceId, contentVersion, content }: ChunkRecord,
  [from, to]: Span,
): [ChunkRecord, Span][] {
  if (!sourceId || from === to) return [];
  const begin = Math.max(0, from - CONTEXT);
  const passage = content.slice(begin, to + CONTEXT);
  return store.chunks.listOtherVersions(sourceId, contentVersion).flatMap((chunk) => {
    const at = chunk.content.indexOf(passage);
    if (at < 0) return [];
    const start = at + from - begin;
    return [[chunk, [start, start + to - from]]];
  });
}

/** Returns the memories that rest on the removed text. */
function redactChunk(
  store: SqliteStoreImpl,
  { chunkId, sourceId, content }: ChunkRecord,
  redacted: Span,
  changes: ChangeAccumulator,
): MemoryRef[] {
  store.chunks.rewriteContent(chunkId, redactText(content, ...redacted));
  changes.add({ chunkIds: [chunkId], sourceIds: sourceId ? [sourceId] : [] });
  const memories: MemoryRef[] = [];
  const removedQuotes: string[] = [];
  for (const evidence of store.evidence.listByChunk(chunkId)) {
    const { evidenceId, memoryKind, memoryId, span, quote } = evidence;
    if (!span) continue;
    store.evidence.moveSpan(evidenceId, spanAfterRedaction(span, redacted));
    if (!overlap(span, redacted)) continue;
    store.evidence.scrubQuote(evidenceId, TOMBSTONE);
    changes.add({ evidenceIds: [evidenceId] });
    memories.push({ memoryKind, memoryId });
    if (quote) removedQuotes.push(quote);
  }
  if (!sourceId) return memories;

  const removed = content.slice(...redacted);
  store.privacy.changeQuotes(sourceId, {
    words: quoteCleaner(store, sourceId, removed, removedQuotes),
    placed: (quote) => {
      if (quote.chunkId !== chunkId) return quote;
      const span = spanAfterRedaction(quote.span, redacted);
      return { ...quote, span, quote: overlap(quote.span, redacted) ? TOMBSTONE : quote.quote };
    },
  });
  return memories;
}

/** Takes the removed text out of quotations, but not out of those that stand elsewhere in the record. */
function quoteCleaner(
  store: SqliteStoreImpl,
  sourceId: string,
  removed: string,
  removedQuotes: readonly string[],
): (quote: string) => string {
  const removedWords = normalizeForMatch(removed);
  const gone = new Set(removedQuotes.map(normalizeForMatch));
  let chunks: ChunkRecord[] | undefined;
  const stillStands = (quote: string) => {
    chunks ??= store.chunks.listBySource(sourceId);
    return chunks.some(({ content }) => content.includes(quote));
  };
  return (quote) => {
    const words = normalizeForMatch(quote);
    const isConcerned = gone.has(words) || (removedWords && words.includes(removedWords));
    if (!isConcerned || stillStands(quote)) return quote;
    return quote.includes(removed) ? quote.replaceAll(removed, TOMBSTONE) : TOMBSTONE;
  };
}
