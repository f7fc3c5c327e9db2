import { gateClaims, type MemoryMaterial } from "./claims.ts";
import { withholdsSensitive, type HitContext } from "./context.ts";
import { gateWhole } from "./memory-gate.ts";
import { fetchMemories, type Rows } from "./read-in-bulk.ts";
import { withheldOutside } from "./withheld-outside.ts";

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
  const known = judgedOf(context, kind);
  const unknown = [...new Set(ids)].filter((id) => !known.has(id));
  if (unknown.length > 0) {
    const memories = fetchMemories(context, kind, unknown, withholdsSensitive(context));
    for (const id of unknown) known.set(id, null);
    for (const { id, row, material } of memories) {
      if (isReadable(context, row, material)) known.set(id, row);
    }
  }
  return ids.flatMap((id) => known.get(id) ?? []);
}

/** The verdicts of this read so far; a gate that has judged a memory in full may add its own. */
export function judgedOf<Kind extends keyof Rows>(
  context: HitContext,
  kind: Kind,
): Map<string, Rows[Kind] | null> {
  return judgedIn.getOrInsertComputed(context, () => ({ node: new Map(), event: new Map() }))[kind];
}

function isReadable(context: HitContext, row: Rows[keyof Rows], material: MemoryMaterial): boolean {
  return (
    !withheldOutside(context, row) &&
    gateWhole(context, row, material.contributions).allowed &&
    gateClaims(context, material, "nodeId" in row ? row.assetClass : undefined).claims.length > 0
  );
}
