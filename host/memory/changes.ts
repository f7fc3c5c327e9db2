import type { ChangedIds } from "#store";

/** Collects what a memory transaction changes. Each id counts once, in the order in which it came. */
export class ChangeAccumulator {
  readonly #ids = {
    nodeIds: new Set<string>(),
    edgeIds: new Set<string>(),
    eventIds: new Set<string>(),
    chunkIds: new Set<string>(),
    evidenceIds: new Set<string>(),
    sourceIds: new Set<string>(),
  } satisfies Record<keyof ChangedIds, Set<string>>;

  add(ids: Partial<ChangedIds>): void {
    for (const list of Object.keys(this.#ids) as (keyof ChangedIds)[]) {
      for (const id of ids[list] ?? []) this.#ids[list].add(id);
    }
  }

  get isEmpty(): boolean {
    return Object.values(this.#ids).every((ids) => ids.size === 0);
  }

  /** A copy of everything so far. */
  get changed(): ChangedIds {
    const { nodeIds, edgeIds, eventIds, chunkIds, evidenceIds, sourceIds } = this.#ids;
    return {
      nodeIds: [...nodeIds],
      edgeIds: [...edgeIds],
      eventIds: [...eventIds],
      chunkIds: [...chunkIds],
      evidenceIds: [...evidenceIds],
      sourceIds: [...sourceIds],
    };
  }
}
