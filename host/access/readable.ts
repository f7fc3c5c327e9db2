import type { MemoryEventRecord, NodeRecord } from "#store";
import { gateClaims, type MemoryMaterial } from "./claims.ts";
import type { HitContext } from "./context.ts";
import { gateWhole } from "./memory-gate.ts";
import { fetchedMemory, fetchMemories, type Rows } from "./read-in-bulk.ts";
import { withheldOutside } from "./withheld-outside.ts";

/** All that the rules about derivations need of a readable memory. Whole rows would take too much RAM. */
type Readable = {
  node: Pick<NodeRecord, "nodeId" | "assetClass">;
  event: Pick<MemoryEventRecord, "eventId">;
};

/** What was judged in a read; null is what the reader may not see, or what is gone. */
type Judged = { [Kind in keyof Rows]: Map<string, Readable[Kind] | null> };

const judgedIn = new WeakMap<HitContext, Judged>();

/**
 * Those of the memories that the reader may see, for rules that need nothing of their texts. They are read
 * together, and each once per read: a topic rests on hundreds, and the topic above it on the same ones.
 */
export function readableAmong<Kind extends keyof Rows>(
  context: HitContext,
  kind: Kind,
  ids: readonly string[],
): Readable[Kind][] {
  const known = judgedOf(context, kind);
  const unknown = [...new Set(ids)].filter((id) => !known.has(id));
  if (unknown.length > 0) {
    const fetched = unknown.flatMap((id) => fetchedMemory(context, kind, id) ?? []);
    const others = unknown.filter((id) => !fetchedMemory(context, kind, id));
    if (others.length > 0) fetched.push(...fetchMemories(context, kind, others, false));
    for (const id of unknown) known.set(id, null);
    for (const { row, material } of fetched) {
      if (isReadable(context, row, material)) noteReadable(context, row);
    }
  }
  return ids.flatMap((id) => known.get(id) ?? []);
}

/** Remembers a memory as readable, for gates that have judged it already. */
export function noteReadable(context: HitContext, row: Rows[keyof Rows]): void {
  if ("nodeId" in row) {
    const { nodeId, assetClass } = row;
    judgedOf(context, "node").set(nodeId, { nodeId, assetClass });
  } else judgedOf(context, "event").set(row.eventId, { eventId: row.eventId });
}

function judgedOf<Kind extends keyof Rows>(context: HitContext, kind: Kind): Judged[Kind] {
  return judgedIn.getOrInsertComputed(context, () => ({ node: new Map(), event: new Map() }))[kind];
}

function isReadable(context: HitContext, row: Rows[keyof Rows], material: MemoryMaterial): boolean {
  return (
    !withheldOutside(context, row) &&
    gateWhole(context, row, material.contributions).allowed &&
    gateClaims(context, material, "nodeId" in row ? row.assetClass : undefined).claims.length > 0
  );
}
