import type { ClaimItem, EvidenceItem } from "#api";
import type { MemoryDetail } from "./labels.ts";

/** Whether a claim supports its memory now. */
export const isCurrentClaim = ({ status }: ClaimItem) =>
  status === "active" || status === "provisional";

/** The ids of the deleted records among those that the evidence names. */
export function deletedSources(evidence: EvidenceItem[]): Set<string | null> {
  return new Set(evidence.filter((item) => item.sourceDeleted).map((item) => item.sourceId));
}

/** The titles of a memory's records by id: those of its evidence first, and never a deleted one. */
export function memorySources(
  detail: Pick<MemoryDetail, "claims" | "evidence"> | null | undefined,
  untitled: string,
): Map<string, string> {
  const { claims = [], evidence = [] } = detail ?? {};
  const deleted = deletedSources(evidence);
  const titles = new Map<string, string>();
  for (const { sourceId, sourceTitle, sourceDeleted } of evidence)
    if (sourceId && sourceTitle && !sourceDeleted) titles.set(sourceId, sourceTitle);
  for (const { sourceId, sourceTitle } of claims.filter(isCurrentClaim))
    if (sourceId && !deleted.has(sourceId) && !titles.has(sourceId))
      titles.set(sourceId, sourceTitle || untitled);
  return titles;
}
