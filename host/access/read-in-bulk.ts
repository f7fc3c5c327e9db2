import type { ContributionRecord, EvidenceRecord, MemoryEventRecord, NodeRecord } from "#store";
import type { MemoryMaterial } from "./claims.ts";
import { withholdsSensitive, type HitContext } from "./context.ts";
import { restrictedChunksAmong } from "./restricted-chunks.ts";

export type Rows = { node: NodeRecord; event: MemoryEventRecord };

/** How many memories are fetched together. */
const BATCH = 500;

type Fetched<Row = Rows[keyof Rows]> = { id: string; row: Row; material: MemoryMaterial };

/** The batch that a context is going through, by kind and id. */
const fetchedIn = new WeakMap<HitContext, Map<string, Fetched>>();

/**
 * The rows of those memories that exist, in the order of the ids. While a loop goes through them, the gates
 * of this context find what supports each one already fetched, which halves their time. Don't write meanwhile.
 * Without titles, what the gates build doesn't name the records.
 */
export function* readInBulk<Kind extends keyof Rows>(
  context: HitContext,
  kind: Kind,
  ids: readonly string[],
  withTitles = true,
): Generator<Rows[Kind]> {
  const outer = fetchedIn.get(context);
  try {
    for (let first = 0; first < ids.length; first += BATCH) {
      const batch = fetchMemories(context, kind, ids.slice(first, first + BATCH), withTitles);
      fetchedIn.set(context, new Map(batch.map((memory) => [`${kind}:${memory.id}`, memory])));
      for (const { row } of batch) yield row;
    }
  } finally {
    if (outer) fetchedIn.set(context, outer);
    else fetchedIn.delete(context);
  }
}

/** What `readInBulk` has fetched of a memory, if the context is going through its batch. */
export function fetchedMemory<Kind extends keyof Rows>(
  context: HitContext,
  kind: Kind,
  id: string,
): Fetched<Rows[Kind]> | undefined {
  return fetchedIn.get(context)?.get(`${kind}:${id}`) as Fetched<Rows[Kind]> | undefined;
}

/** Those of the memories that exist, with what supports them, in a few queries for all. */
export function fetchMemories<Kind extends keyof Rows>(
  context: HitContext,
  kind: Kind,
  ids: readonly string[],
  withTitles: boolean,
): Fetched<Rows[Kind]>[] {
  const { store } = context;
  const rows = kind === "node" ? store.graph.getNodes(ids) : store.memory.getMany(ids);
  const contributionsOf = store.contributions.listByMemories(kind, ids);
  const evidenceOf = store.evidence.listByMemories(kind, ids, ["active"]);
  const quotes = [...evidenceOf.values()].flat();
  // One query for all chunks; the gates find its results in the context.
  restrictedChunksAmong(
    context,
    quotes.flatMap(({ chunkId }) => chunkId ?? []),
  );
  const sources =
    withTitles || withholdsSensitive(context)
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
