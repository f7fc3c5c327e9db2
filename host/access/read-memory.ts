import type { ProjectedClaim } from "#memory";
import type { ClaimView, EvidenceView } from "#memory-tools";
import type { ContributionRecord, MemoryEventRecord, NodeRecord } from "#store";
import type { AssetClass } from "#vocabulary";
import { refused, type Refusal } from "./admission.ts";
import { gateClaims } from "./claims.ts";
import type { HitContext } from "./context.ts";
import { gateWhole } from "./memory-gate.ts";
import { fetchedMaterial, sourceIdsOf } from "./read-in-bulk.ts";
import { judgedOf } from "./readable.ts";
import { claimView, evidenceView } from "./views.ts";

/** What one reader may see of a memory. */
export type VisibleMemory = {
  allowed: true;
  tags: string[];
  /** The different descriptions, the one that the user has set first, then in the order of the claims. */
  descriptions: string[];
  /** The first visible claim, which speaks for the memory. */
  representative: ProjectedClaim;
  claims: ClaimView[];
  evidence: EvidenceView[];
};

export type MemoryRow =
  | { memoryKind: "node"; memoryId: string; row: NodeRecord; assetClass: AssetClass }
  | { memoryKind: "event"; memoryId: string; row: MemoryEventRecord; assetClass?: undefined };

/** Passes a memory and then each of its claims through their gates. */
export function readMemory(context: HitContext, memory: MemoryRow): VisibleMemory | Refusal {
  const { store } = context;
  const { memoryKind, memoryId, row, assetClass } = memory;
  const fetched = fetchedMaterial(context, memoryKind, memoryId);
  const contributions =
    fetched?.contributions ?? store.contributions.listByMemory(memoryKind, memoryId);
  const ofMemory = gateWhole(context, row, contributions);
  if (!ofMemory.allowed) return refused(ofMemory.rule);

  const evidence =
    fetched?.evidence ?? store.evidence.listByMemory(memoryKind, memoryId, ["active"]);
  const sources = fetched?.sources ?? store.sources.getMany(sourceIdsOf(contributions, evidence));
  const gated = gateClaims(context, { contributions, evidence, sources }, assetClass);
  const [representative] = gated.claims;
  if (!representative) return refused(gated.refusals[0] ?? "no_visible_claim");
  // Who reads in bulk asks next whether the topics of these memories are readable.
  if (fetched) judgedOf(context, memoryKind).set(memoryId, row);

  const corrected = correctedClaim(gated.claims, contributions);
  const descriptions = new Set(
    [...corrected, ...gated.claims].map(({ description }) => description),
  );
  return {
    allowed: true,
    tags: [...new Set([ofMemory.tag, ...gated.tags])].filter((tag) => tag !== null),
    descriptions: [...descriptions].filter(Boolean),
    representative,
    claims: gated.claims.map((claim) => claimView(claim, sources)),
    evidence: gated.evidence.map((item) => evidenceView(item, sources)),
  };
}

/** The claim with which the user last set the memory's wording, if the reader sees one. */
function correctedClaim(
  claims: readonly ProjectedClaim[],
  contributions: readonly ContributionRecord[],
): ProjectedClaim[] {
  const corrections = new Set(contributions.filter(setsWording).map(({ contribId }) => contribId));
  return claims.filter(({ contribId }) => corrections.has(contribId)).slice(-1);
}

function setsWording({ origin, assertion: { fields = [] } }: ContributionRecord): boolean {
  return origin === "user" && (fields.includes("description") || fields.includes("body"));
}
