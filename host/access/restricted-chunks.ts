import type { EvidenceRecord, QuotedSpan } from "#store";
import { withholdsSensitive, type HitContext } from "./context.ts";
import { isSensitiveText, sensitiveSource } from "./sensitive.ts";

/** Whether a chunk may not be shown to this reader, because of its text or of a memory made from it. */
export function restrictedChunk(context: HitContext, chunkId: string): boolean {
  return restrictedChunksAmong(context, [chunkId]).has(chunkId);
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

function judge(context: HitContext, chunkIds: readonly string[]): Map<string, QuotedSpan[]> {
  const { store, allowSoftOnly, external = false } = context;
  const withheld = store.evidence.withheldQuotes(chunkIds, { allowSoftOnly, external });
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
