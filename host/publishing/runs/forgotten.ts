import type { MemoryRef, RunRecord, SqliteStoreImpl } from "#store";
import type { CallPolicy } from "#vocabulary";
import { memoriesOf } from "../publication/said-again.ts";
import { tighten } from "../tighten.ts";

/**
 * What the user forgot or marked as sensitive stays so when its record is read again: it passes on to the
 * memories in which the run says the same. Returns the contributions behind what is forgotten and not said
 * again. They must stand: as long as they do, the text that they quote is withheld from readers too, in
 * whatever words the run tells of it.
 */
export function keepForgotten(
  store: SqliteStoreImpl,
  { runId, sourceId }: Pick<RunRecord, "runId" | "sourceId">,
): Set<string> {
  const standing = new Set<string>();
  const withheld = store.contributions
    .listWithheld(sourceId)
    .filter((earlier) => earlier.runId !== runId);
  if (withheld.length === 0) return standing;

  const sameIn = memoriesOf(store.contributions.listByRun(runId, ["provisional", "active"]));
  for (const earlier of withheld) {
    const callPolicy = policyOf(store, earlier) ?? "normal";
    const same = sameIn(earlier);
    if (same) tighten(store, same, callPolicy);
    else if (callPolicy === "restricted") standing.add(earlier.contribId);
  }
  return standing;
}

function policyOf(
  store: SqliteStoreImpl,
  { memoryKind, memoryId }: MemoryRef,
): CallPolicy | undefined {
  const memory = memoryKind === "node" ? store.graph.getNode(memoryId) : store.memory.get(memoryId);
  return memory?.callPolicy;
}
