import type { MemoryRefs } from "#harness";
import type { MemoryChangedEvent } from "#memory";
import type { MemoryReadSet } from "#tools";

export const emptyReadSet = (): MemoryReadSet => ({
  libraryId: null,
  revision: -1,
  nodeIds: new Set(),
  eventIds: new Set(),
  chunkIds: new Set(),
  evidenceIds: new Set(),
  sourceIds: new Set(),
  opaque: false,
});

const IDS_OF = { node: "nodeIds", event: "eventIds", chunk: "chunkIds" } as const;

/** Adds what one result showed. */
export function addRefs(reads: MemoryReadSet, { libraryId, revision, refs }: MemoryRefs): void {
  if (libraryId) reads.libraryId = libraryId;
  reads.revision = Math.max(reads.revision, revision);
  if (refs.length === 0 && revision < 0) reads.opaque = true;
  for (const { type, id, chunkId, evidenceId, sourceId } of refs) {
    reads[IDS_OF[type]].add(id);
    if (chunkId) reads.chunkIds.add(chunkId);
    if (evidenceId) reads.evidenceIds.add(evidenceId);
    if (sourceId) reads.sourceIds.add(sourceId);
  }
}

const COMPARED = ["nodeIds", "eventIds", "chunkIds", "evidenceIds"] as const;

export const holdsReads = (reads: MemoryReadSet): boolean =>
  reads.opaque || COMPARED.some((ids) => reads[ids].size > 0);

/** How many of the changed memories were read. */
export const intersectChanged = (
  reads: MemoryReadSet,
  changed: MemoryChangedEvent["changed"],
): number =>
  COMPARED.reduce((hits, ids) => hits + changed[ids].filter((id) => reads[ids].has(id)).length, 0);
