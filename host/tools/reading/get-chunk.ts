import { hitContext, knownTitles, sourceTitleOf, withheldText } from "#access";
import { implement } from "../implementation.ts";
import { readerOf } from "./reader.ts";

/** Also reads passages of an earlier version of a record, which evidence may still quote. */
export const getChunkImpl = implement("get_chunk", ({ chunkId }, context) => {
  const reader = hitContext(readerOf(context), "source_lookup", false);
  const chunk = reader.store.chunks.get(chunkId);
  const isOwn = reader.sessionSourceIds.has(chunk?.sourceId ?? "");
  if (!chunk || isOwn || withheldText(reader, chunk)) {
    const nothing = { content: null, sourceId: null, sourceTitle: null, contentVersion: null };
    return { found: false, chunkId, ...nothing, speakerRole: null };
  }
  const { content, sourceId, contentVersion, speakerRole } = chunk;
  const sourceTitle = sourceTitleOf(reader.store.sources.get(sourceId ?? ""));
  const record = { sourceId, sourceTitle };
  const known = knownTitles(reader, [record])(record);
  return { found: true, chunkId, content, ...known, contentVersion, speakerRole };
});
