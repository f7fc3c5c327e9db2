import { hitContext } from "#access";
import type { SqliteStoreImpl } from "#store";
import { readRecallCandidate } from "../candidate.ts";
import { EMBEDDING_REVISION } from "../embeddings/model.ts";
import type { RecallRequest, RecallTarget } from "../request.ts";
import { retrievalUnits, type Passage } from "../retrieval-units.ts";

/** Of the model and of the way texts are cut: vectors of another one are never searched. */
export const RETRIEVAL_MODEL_REVISION = `${EMBEDDING_REVISION}:retrieval-passages-v3`;

/** Asks for everything that anybody could be shown. */
const EVERYTHING: RecallRequest = {
  query: "",
  scope: "all",
  purpose: "history",
  limit: 8,
  format: "hits",
  includeCurrentSession: true,
};

/** The passages of a memory that belong into the index: none when nobody may see it. */
export function passagesOf(store: SqliteStoreImpl, target: RecallTarget): Passage[] {
  const context = hitContext({ store, sessionId: null, allowSoftOnly: true }, "history", true);
  const admission = readRecallCandidate(context, EVERYTHING, target);
  return admission?.allowed ? retrievalUnits(admission) : [];
}
