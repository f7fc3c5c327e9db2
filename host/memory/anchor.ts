import type { ChunkAnchor } from "#store";

/**
 * The key by which a chunk is known when coverage is compared. Keys that begin with "ord:" hold for
 * one content version only; the others survive a new version of the same record.
 */
export function anchorKeyOf(
  anchor: ChunkAnchor,
  contentVersion: number,
  ordinal: number,
  paragraphIndex?: number,
): string {
  if (anchor.key) return anchor.key;
  if (anchor.turnId) return `turn:${anchor.turnId}`;
  if (anchor.path?.length && paragraphIndex !== undefined) {
    return `para:${anchor.path.join("/")}#${paragraphIndex}`;
  }
  return `ord:v${contentVersion}:${ordinal}`;
}
