import type { EvidenceLevel, MatchStatus } from "#vocabulary";

/**
 * How well the quotes of a statement support it, never better than the model claimed: "ambiguous" unless
 * they were all found in the text, and "direct" only if they stand there word for word.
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
