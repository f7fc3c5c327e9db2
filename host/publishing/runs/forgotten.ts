import { samePassage } from "#memory";
import { newId, type EvidenceRecord, type MemoryRef, type SqliteStoreImpl } from "#store";
import type { CallPolicy } from "#vocabulary";
import { memoriesOf } from "../publication/said-again.ts";
import { tighten } from "../tighten.ts";
import { rewordedPassagesIn } from "./reworded-passages.ts";

/**
 * What the user forgot or marked as sensitive stays so when its record is read again: it passes on to the
 * memories in which the run says the same. Returns the contributions behind what is not said again. They must
 * stand: as long as they do, the text that they quote is withheld from readers too, in whatever words the run
 * tells of it.
 */
export function keepForgotten(
  store: SqliteStoreImpl,
  { runId, sourceId }: { runId: string; sourceId: string },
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
    else if (
      callPolicy === "restricted" ||
      store.privacy.chosenPolicy(earlier.memoryId) === "soft_only"
    ) {
      standing.add(earlier.contribId);
    }
  }
  withholdInNewText(store, sourceId, standing);
  return standing;
}

/** The record may have a new text by now: what these contributions quote is withheld there too. */
function withholdInNewText(
  store: SqliteStoreImpl,
  sourceId: string,
  contribIds: ReadonlySet<string>,
): void {
  const chunks = contribIds.size > 0 ? store.chunks.listBySource(sourceId) : [];
  const rewordedPassages = rewordedPassagesIn(chunks);
  const present = new Set(chunks.map(({ chunkId }) => chunkId));
  for (const contribId of contribIds) {
    const evidence = store.evidence.listByContrib(contribId);
    const latest = Math.max(...evidence.map(({ contentVersion }) => contentVersion ?? 0));
    const ofLatest = evidence.filter(({ contentVersion }) => (contentVersion ?? 0) === latest);
    if (ofLatest.some(({ chunkId }) => chunkId && present.has(chunkId))) continue;
    const moved = ofLatest.flatMap((old): EvidenceRecord[] => {
      const text = (old.chunkId && store.chunks.get(old.chunkId)?.content) || "";
      if (!old.span || !text) return [];
      const { span } = old;
      const places = (context?: number) =>
        chunks.flatMap(({ chunkId, contentVersion, content }) => {
          const found = samePassage(text, span, content, context);
          return found
            ? { ...old, chunkId, contentVersion, span: found, evidenceId: newId("ev") }
            : [];
        });
      const known = places();
      if (known.length > 0) return known;
      // Where its surroundings are new, the same words count, and then the sentences that reword it.
      const elsewhere = places(0);
      if (elsewhere.length > 0) return elsewhere;
      return rewordedPassages(text, span).map(({ chunk, span: found }) => {
        const { chunkId, contentVersion } = chunk;
        return { ...old, chunkId, contentVersion, span: found, evidenceId: newId("ev") };
      });
    });
    store.evidence.insertMany(moved);
  }
}

function policyOf(
  store: SqliteStoreImpl,
  { memoryKind, memoryId }: MemoryRef,
): CallPolicy | undefined {
  const memory = memoryKind === "node" ? store.graph.getNode(memoryId) : store.memory.get(memoryId);
  return memory?.callPolicy;
}
