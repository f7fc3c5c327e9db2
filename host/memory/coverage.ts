import type { Coverage } from "#store";

/**
 * Whether a newer extraction covers all or part of what an older one did. "unknown" when they have no
 * anchor in common, or when anchors of different content versions can't be compared.
 */
export function coveredBy(
  older: Coverage,
  newer: Coverage,
  sameVersion: boolean,
): "covered" | "partial" | "unknown" {
  if (!sameVersion && older.anchors.some(isVersionBound)) return "unknown";
  const present = new Set(newer.anchors);
  const again = older.anchors.filter((anchor) => present.has(anchor)).length;
  if (again === 0) return "unknown";
  return again === older.anchors.length ? "covered" : "partial";
}

/** Whether a chunk's key holds for one content version only. */
function isVersionBound(anchor: string): boolean {
  return anchor.startsWith("ord:");
}
