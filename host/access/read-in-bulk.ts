import type { ContributionRecord, EvidenceRecord, MemoryEventRecord, NodeRecord } from "#store";
import type { MemoryMaterial } from "./claims.ts";
import type { HitContext } from "./context.ts";
import { restrictedChunksAmong } from "./restricted-chunks.ts";

export type Rows = { node: NodeRecord; event: MemoryEventRecord };

/** How many memories are fetched together. */
const BATCH = 500;

/** The material of the batch that a context is going through, by kind and id. */
const fetchedIn = new WeakMap<HitContext, Map<string, MemoryMaterial>>();

/**
 * The rows of those memories that exist, in the order of the ids. While a loop goes through them, the gates
 * of this context find what supports each one already fetched, which halves their time. Don't write meanwhile.
 */
export function* readInBulk<Kind extends keyof Rows>(
  context: HitContext,
  kind: Kind,
  ids: readonly string[],
): Generator<Rows[Kind]> {
  const outer = fetchedIn.get(context);
  try {
    for (let first = 0; first < ids.length; first += BATCH) {
      const batch = fetchMemories(context, kind, ids.slice(first, first + BATCH), true);
      fetchedIn.set(context, new Map(batch.map(({ id, material }) => [`${kind}:${id}`, material])));
      for (const { row } of batch) yield row;
    }
  } finally {
    if (outer) fetchedIn.set(context, outer);
    else fetchedIn.delete(context);
  }
}

/** What `readInBulk` has fetched of a memory, if the context is going through its batch. */
export function fetchedMaterial(
  context: HitContext,
  kind: keyof Rows,
  id: string,
): MemoryMaterial | undefined {
  return fetchedIn.get(context)?.get(`${kind}:${id}`);
}

/** Those of the memories that exist, with what supports them, in a few queries for all. */
export function fetchMemories<Kind extends keyof Rows>(
  context: HitContext,
  kind: Kind,
  ids: readonly string[],
  withSources: boolean,
): { id: string; row: Rows[Kind]; material: MemoryMaterial }[] {
  const { store } = context;
  const rows = kind === "node" ? store.graph.getNodes(ids) : store.memory.getMany(ids);
  const contributionsOf = store.contributions.listByMemories(kind, ids);
  const evidenceOf = store.evidence.listByMemories(kind, ids, ["active"]);
  const quotes = [...evidenceOf.values()].flat();
  // One question for all of them; the gates find the answers in the context.
  restrictedChunksAmong(
    context,
    quotes.flatMap(({ chunkId }) => chunkId ?? []),
  );
  const sources = withSources
    ? store.sources.getMany(sourceIdsOf([...contributionsOf.values()].flat(), quotes))
    : new Map();
  return ids.flatMap((id) => {
    const row = rows.get(id) as Rows[Kind] | undefined;
    const contributions = contributionsOf.get(id) ?? [];
    const evidence = evidenceOf.get(id) ?? [];
    return row ? { id, row, material: { contributions, evidence, sources } } : [];
  });
}

export function sourceIdsOf(
  contributions: readonly ContributionRecord[],
  evidence: readonly EvidenceRecord[],
): string[] {
  return [...new Set([...contributions, ...evidence].flatMap(({ sourceId }) => sourceId || []))];
}
