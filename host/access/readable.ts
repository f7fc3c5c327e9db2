import type { MemoryEventRecord, NodeRecord } from "#store";
import { gateClaims, type MemoryMaterial } from "./claims.ts";
import { withholdsSensitive, type HitContext } from "./context.ts";
import { gateWhole } from "./memory-gate.ts";
import { restrictedChunksAmong } from "./restricted-chunks.ts";
import { withheldOutside } from "./withheld-outside.ts";

type Rows = { node: NodeRecord; event: MemoryEventRecord };

/** What was judged in a read; null is what the reader may not see, or what is gone. */
type Judged = { [Kind in keyof Rows]: Map<string, Rows[Kind] | null> };

const judgedIn = new WeakMap<HitContext, Judged>();

/**
 * Those of the memories that the reader may see, for rules that need nothing of their texts. They are read
 * together, and each once per read: a topic rests on hundreds, and the topic above it on the same ones.
 */
export function readableAmong<Kind extends keyof Rows>(
  context: HitContext,
  kind: Kind,
  ids: readonly string[],
): Rows[Kind][] {
  const judged = judgedIn.get(context) ?? { node: new Map(), event: new Map() };
  judgedIn.set(context, judged);
  const known: Map<string, Rows[Kind] | null> = judged[kind];
  const unknown = [...new Set(ids)].filter((id) => !known.has(id));
  if (unknown.length > 0) {
    const readable = judge(context, kind, unknown);
    for (const id of unknown) known.set(id, readable.get(id) ?? null);
  }
  return ids.flatMap((id) => known.get(id) ?? []);
}

function judge<Kind extends keyof Rows>(
  context: HitContext,
  kind: Kind,
  ids: readonly string[],
): Map<string, Rows[Kind]> {
  const { store } = context;
  const rows = (kind === "node" ? store.graph.getNodes(ids) : store.memory.getMany(ids)) as Map<
    string,
    Rows[Kind]
  >;
  const contributions = store.contributions.listByMemories(kind, ids);
  const evidence = store.evidence.listByMemories(kind, ids, ["active"]);
  const quotes = [...evidence.values()].flat();
  // One question for all of them; the gates find the answers in the context.
  restrictedChunksAmong(
    context,
    quotes.flatMap(({ chunkId }) => chunkId ?? []),
  );
  const quoted = [...[...contributions.values()].flat(), ...quotes];
  const sources = withholdsSensitive(context)
    ? store.sources.getMany([...new Set(quoted.flatMap(({ sourceId }) => sourceId ?? []))])
    : new Map();
  const isReadable = (row: Rows[Kind], material: MemoryMaterial) =>
    !withheldOutside(context, row) &&
    gateWhole(context, row, material.contributions).allowed &&
    gateClaims(context, material, "nodeId" in row ? row.assetClass : undefined).claims.length > 0;
  return new Map(
    [...rows].filter(([id, row]) =>
      isReadable(row, {
        contributions: contributions.get(id) ?? [],
        evidence: evidence.get(id) ?? [],
        sources,
      }),
    ),
  );
}
