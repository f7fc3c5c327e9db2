import type { SqliteStoreImpl } from "#store";
import { messageOf } from "#text";
import type { RecallEnvironment, RecallRequest, SemanticRecallResult } from "../request.ts";
import { SemanticRetrieval, type RetrievalOptions } from "./semantic-retrieval.ts";

const services = new WeakMap<SqliteStoreImpl, SemanticRetrieval>();

/**
 * Starts search by meaning in a library that has just been opened. It keeps itself up to date from then
 * on and ends when the library closes. A second call returns the same service.
 */
export function startSemanticRetrieval(
  store: SqliteStoreImpl,
  options?: RetrievalOptions,
): SemanticRetrieval {
  const service = services.get(store) ?? new SemanticRetrieval(store, options);
  services.set(store, service);
  return service;
}

/** Looks for memories by their meaning. Never throws: what it can't do is said by its status. */
export async function searchSemanticRecall(
  environment: RecallEnvironment,
  request: RecallRequest,
  signal?: AbortSignal,
): Promise<SemanticRecallResult> {
  try {
    const answer = await services.get(environment.store)?.search(environment, request, signal);
    if (answer) return answer;
  } catch (error) {
    console.warn("[retrieval] search failed:", messageOf(error));
  }
  return { searched: false, status: "unavailable", candidates: [] };
}
