import type { EvidenceLevel, MatchStatus } from "#vocabulary";

/**
 * How well the quotes of a statement carry it, which is never better than the model claimed. Without a
 * quote that was found it is open; only quotes that were all found word for word carry it directly.
 */
export function resolveEvidenceLevel(
  claimed: EvidenceLevel,
  statuses: readonly MatchStatus[],
  fuzzy = false,
): EvidenceLevel {
  if (!statuses.includes("matched") || claimed === "ambiguous") return "ambiguous";
  if (claimed === "inferred") return "inferred";
  if (statuses.some((status) => status !== "matched")) return "ambiguous";
  return fuzzy ? "inferred" : "direct";
}
