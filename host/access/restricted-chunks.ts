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
  const { restrictedChunks } = context;
  const unknown = [...new Set(chunkIds)].filter((chunkId) => !restrictedChunks.has(chunkId));
  if (unknown.length > 0) {
    const restricted = judge(context, unknown);
    for (const chunkId of unknown) restrictedChunks.set(chunkId, restricted.has(chunkId));
  }
  return new Set(chunkIds.filter((chunkId) => restrictedChunks.get(chunkId)));
}

function judge(context: HitContext, chunkIds: readonly string[]): Set<string> {
  const { store, allowSoftOnly, external = false } = context;
  const restricted = store.evidence.withheldChunkIds(chunkIds, { allowSoftOnly, external });
  if (withholdsSensitive(context)) {
    const chunks = [...store.chunks.getMany(chunkIds).values()];
    const sources = store.sources.getMany(chunks.flatMap(({ sourceId }) => sourceId ?? []));
    for (const { chunkId, sourceId, content } of chunks) {
      const isSensitive = sensitiveSource(sources.get(sourceId ?? "")) || isSensitiveText(content);
      if (isSensitive) restricted.add(chunkId);
    }
  }
  return restricted;
}
