import type { ChunkRecord, EvidenceRecord, QuotedSpan } from "#store";
import { withholdsSensitive, type HitContext } from "./context.ts";
import { isSensitiveText, sensitiveSource } from "./sensitive.ts";

/** Whether a chunk may not be shown to this reader, because of its text or of a memory made from it. */
export function restrictedChunk(context: HitContext, chunkId: string): boolean {
  return restrictedChunksAmong(context, [chunkId]).has(chunkId);
}

/**
 * Whether a passage's own text may not be shown. The title of a saved chat, which is often its first message, may tell
 * what is withheld in it, and so may whatever is said there afterwards: "the practice has moved it to ten". A credential
 * is told by its characters only. Memories that were made of the rest are told.
 */
export function withheldText(context: HitContext, chunk: ChunkRecord): boolean {
  const { chunkId, sourceId, ordinal, anchor, content } = chunk;
  if (restrictedChunk(context, chunkId)) return true;
  const isTitle = anchor.unit === "header";
  if (!sourceId || !(isTitle || anchor.turnId)) return false;
  const first = context.firstWithheld.getOrInsertComputed(sourceId, () => {
    const { store, allowSoftOnly, external = false } = context;
    const withheld = store.evidence.withheldIn(sourceId, { allowSoftOnly, external });
    if (withheld.length === 0) return null;
    return withheld.find(({ quote }) => !isSensitiveText(quote))?.ordinal ?? Infinity;
  });
  if (first === null) return false;
  return first < (isTitle ? Infinity : ordinal) || isSensitiveText(content);
}

/** The ones that may not be shown. Each chunk is judged once per read. */
export function restrictedChunksAmong(
  context: HitContext,
  chunkIds: readonly string[],
): Set<string> {
  const { withheldQuotes } = context;
  const unknown = [...new Set(chunkIds)].filter((chunkId) => !withheldQuotes.has(chunkId));
  if (unknown.length > 0) {
    const withheld = judge(context, unknown);
    for (const chunkId of unknown) withheldQuotes.set(chunkId, withheld.get(chunkId) ?? []);
  }
  return new Set(chunkIds.filter((chunkId) => withheldQuotes.get(chunkId)!.length > 0));
}

/**
 * Whether a quote shares words with a quote of a memory that this reader may not see. The chunk must have
 * been judged; the rest of its text isn't withheld.
 */
export function sharesWithheldWords(
  { withheldQuotes }: HitContext,
  { chunkId, span }: Pick<EvidenceRecord, "chunkId" | "span">,
): boolean {
  const withheld = chunkId === null ? [] : (withheldQuotes.get(chunkId) ?? []);
  return withheld.some((other) => !span || !other || (span[0] < other[1] && other[0] < span[1]));
}

const segmenter = new Intl.Segmenter("zh", { granularity: "sentence" });

/** Whether a quote begins in a sentence that tells what is withheld. The chunk must have been judged. */
export function standsBesideWithheld(
  { store, withheldQuotes }: HitContext,
  { chunkId, span }: Pick<EvidenceRecord, "chunkId" | "span">,
): boolean {
  const text = (chunkId && store.chunks.get(chunkId)?.content) || "";
  const sentence = span && segmenter.segment(text).containing(span[0]);
  const withheld = secretsIn(text, (chunkId && withheldQuotes.get(chunkId)) || []);
  if (!sentence) return withheld.length > 0;
  const { index, segment } = sentence;
  return withheld.some(
    (other) => !other || (index < other[1] && other[0] < index + segment.length),
  );
}

/** Those of the withheld quotes that what is said around them tells, too. A credential stands only for itself. */
function secretsIn(text: string, withheld: readonly QuotedSpan[]): readonly QuotedSpan[] {
  return withheld.filter((span) => !span || !isSensitiveText(text.slice(...span)));
}

function judge(context: HitContext, chunkIds: readonly string[]): Map<string, QuotedSpan[]> {
  const { store, allowSoftOnly, external = false } = context;
  const answered = store.chunks.turnsAnsweredBy(chunkIds);
  const judged = [...chunkIds, ...[...answered.values()].flat()];
  const reader = { allowSoftOnly, external };
  const withheld = store.evidence.withheldQuotes(judged, reader);
  const textOf = (chunkId: string) => store.chunks.get(chunkId)?.content ?? "";
  // "Forget that Jonas has my jacket" tells it again, and so does an answer to what is withheld.
  for (const { chunkId, words } of store.evidence.speakingOfWithheld(judged, reader)) {
    const at = words ? textOf(chunkId).indexOf(words) : -1;
    const place: QuotedSpan = words && at >= 0 ? [at, at + words.length] : null;
    withheld.getOrInsertComputed(chunkId, () => []).push(place);
  }
  for (const [answerId, turn] of answered) {
    const heard = turn.filter((chunkId) => withheld.has(chunkId));
    const hasSecret = heard.some((id) => secretsIn(textOf(id), withheld.get(id)!).length > 0);
    const isTelling = hasSecret || (heard.length > 0 && isSensitiveText(textOf(answerId)));
    if (isTelling) withheld.set(answerId, [null]);
  }
  if (withholdsSensitive(context)) {
    const chunks = [...store.chunks.getMany(chunkIds).values()];
    const sources = store.sources.getMany(chunks.flatMap(({ sourceId }) => sourceId ?? []));
    for (const { chunkId, sourceId, content } of chunks) {
      const isSensitive = sensitiveSource(sources.get(sourceId ?? "")) || isSensitiveText(content);
      if (isSensitive) withheld.set(chunkId, [null]);
    }
  }
  return withheld;
}
