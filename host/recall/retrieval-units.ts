import type { MemoryHit } from "#memory-tools";
import { sha256, type RetrievalUnit } from "#store";
import type { RecallTarget } from "./request.ts";

/** A passage that is found by its meaning, before a model has read it. */
export type Passage = Omit<RetrievalUnit, "modelRevision"> & { text: string };

/** Longer texts are cut into pieces of so many characters. */
const PASSAGE_LENGTH = 2048;

/** The passages of what a reader may see of a memory: each claim with the name above it, or the verbatim text. */
export function retrievalUnits({ hit }: { hit: MemoryHit }): Passage[] {
  if (hit.type === "node" && hit.assetClass === "nav") return [];
  if (hit.type === "chunk") return passages(hit, null, hit.text);
  const name = hit.type === "node" ? hit.name : hit.title;
  return hit.claims.flatMap(({ contribId, description }) =>
    passages(hit, contribId, `${name}\n${description}`),
  );
}

/** The memory that a passage belongs to, by its key. */
export function memoryOf(unitKey: string): RecallTarget {
  const [kind, memoryId] = JSON.parse(unitKey) as [RecallTarget["kind"], string];
  return { kind, memoryId };
}

function passages({ type, id }: MemoryHit, contribId: string | null, text: string): Passage[] {
  const characters = Array.from(text);
  const found: Passage[] = [];
  for (let offset = 0; offset < characters.length; offset += PASSAGE_LENGTH) {
    const piece = characters.slice(offset, offset + PASSAGE_LENGTH).join("");
    if (!piece.trim()) continue;
    found.push({
      unitKey: JSON.stringify([type, id, contribId, offset]),
      kind: type,
      memoryId: id,
      contribId,
      chunkId: type === "chunk" ? id : null,
      text: piece,
      textHash: sha256(piece),
    });
  }
  return found;
}
