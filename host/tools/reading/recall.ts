import { recall, searchSemanticRecall } from "#recall";
import { implement } from "../implementation.ts";
import { readerOf } from "./reader.ts";

export const recallImpl = implement("recall", async (request, context) => {
  const reader = readerOf(context);
  const semantic = await searchSemanticRecall(reader, request, context.signal);
  const { hits, meta, context: text } = await recall(reader, request, semantic);
  return { query: request.query, count: hits.length, meta, context: text, hits };
});
