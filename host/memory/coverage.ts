import type { Coverage } from "#store";

/**
 * Whether all, some or none of what an older extraction covered is covered again. "unknown" also when
 * nothing tells which parts of one content version became which of another.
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
