import { setImmediate } from "node:timers/promises";
import { hitContext } from "#access";
import { readRecallCandidate } from "../candidate.ts";
import type { RecallEnvironment, RecallRequest, SemanticCandidate } from "../request.ts";
import { retrievalUnits } from "../retrieval-units.ts";

/** Passages in the order of their similarity, from a place on; an empty page is the end. */
export type NearestPassages = (skip: number, limit: number) => Promise<SemanticCandidate[]>;

const PAGE = 1000;

/**
 * The best memories that this reader may see, each with its best passage. Reading a memory takes far
 * longer than comparing vectors, so they are read from the best downwards until there are enough.
 */
export async function findSimilar(
  environment: RecallEnvironment,
  request: RecallRequest,
  nearest: NearestPassages,
  signal: AbortSignal,
): Promise<SemanticCandidate[]> {
  const context = hitContext(environment, request.purpose, request.includeCurrentSession);
  const most = Math.min(200, Math.max(16, request.limit * 4));
  const found = new Map<string, SemanticCandidate>();
  /** The digest of every passage that the reader may see, by memory. */
  const visible = new Map<string, Map<string, string>>();
  for (let skip = 0; ; skip += PAGE) {
    const page = await nearest(skip, PAGE);
    for (const candidate of page) {
      const { kind, memoryId, unitKey, textHash } = candidate;
      const memory = `${kind}:${memoryId}`;
      if (found.has(memory)) continue;
      let passages = visible.get(memory);
      if (!passages) {
        await setImmediate();
        signal.throwIfAborted();
        const admission = readRecallCandidate(context, request, candidate);
        const units = admission?.allowed ? retrievalUnits(admission) : [];
        passages = new Map(units.map((unit) => [unit.unitKey, unit.textHash]));
        visible.set(memory, passages);
      }
      if (passages.get(unitKey) !== textHash) continue;
      found.set(memory, candidate);
      if (found.size === most) return [...found.values()];
    }
    if (page.length < PAGE) return [...found.values()];
  }
}
