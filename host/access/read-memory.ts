import type { ProjectedClaim } from "#memory";
import type { ClaimView, EvidenceView } from "#memory-tools";
import type { MemoryEventRecord, NodeRecord } from "#store";
import type { AssetClass } from "#vocabulary";
import { refused, type Refusal } from "./admission.ts";
import { gateClaims, type GatedClaims, type MemoryMaterial } from "./claims.ts";
import type { HitContext } from "./context.ts";
import { gateWhole } from "./memory-gate.ts";
import { fetchedMemory, sourceIdsOf } from "./read-in-bulk.ts";
import { noteReadable } from "./readable.ts";
import { claimView, evidenceView } from "./views.ts";

/** What one reader may see of a memory. */
export type VisibleMemory = {
  allowed: true;
  tags: string[];
  /** The different descriptions that still hold, in the order of the claims. */
  descriptions: string[];
  /** The first visible claim that still holds, which speaks for the memory. */
  representative: ProjectedClaim;
  claims: ClaimView[];
  evidence: EvidenceView[];
};

export type MemoryRow =
  | { memoryKind: "node"; memoryId: string; row: NodeRecord; assetClass: AssetClass }
  | { memoryKind: "event"; memoryId: string; row: MemoryEventRecord; assetClass?: undefined };

/** A memory that has passed its gate, with the claims that have passed theirs: at least one. */
type AdmittedMemory = GatedClaims & {
  allowed: true;
  tag: string | null;
  representative: ProjectedClaim;
  material: MemoryMaterial;
};

/** Passes a memory and then each of its claims through their gates. */
export function admitMemory(context: HitContext, memory: MemoryRow): AdmittedMemory | Refusal {
  const { store } = context;
  const { memoryKind, memoryId, row, assetClass } = memory;
  const fetched = fetchedMemory(context, memoryKind, memoryId)?.material;
  const contributions =
    fetched?.contributions ?? store.contributions.listByMemory(memoryKind, memoryId);
  const ofMemory = gateWhole(context, row, contributions);
  if (!ofMemory.allowed) return refused(ofMemory.rule);

  const evidence =
    fetched?.evidence ?? store.evidence.listByMemory(memoryKind, memoryId, ["active"]);
  const sources = fetched?.sources ?? store.sources.getMany(sourceIdsOf(contributions, evidence));
  const material = { contributions, evidence, sources };
  const gated = gateClaims(context, material, assetClass);
  const representative = gated.claims.find(({ isOutdated }) => !isOutdated) ?? gated.claims[0];
  if (!representative) return refused(gated.refusals[0] ?? "no_visible_claim");
  // Who reads in bulk asks next whether the topics of these memories are readable.
  if (fetched) noteReadable(context, row);
  return { ...gated, allowed: true, tag: ofMemory.tag, representative, material };
}

/** What this reader gets of a memory. */
export function readMemory(context: HitContext, memory: MemoryRow): VisibleMemory | Refusal {
  const gated = admitMemory(context, memory);
  if (!gated.allowed) return gated;
  const { sources } = gated.material;
  const standing = gated.claims.filter(({ isOutdated }) => !isOutdated);
  const told = standing.length > 0 ? standing : gated.claims;
  const descriptions = new Set(told.map(({ description }) => description));
  // How a view was inferred is told with whole messages of the user's, which are no outside tool's business.
  const shown = context.external
    ? gated.claims.map((claim) => ({ ...claim, attributionAudit: undefined }))
    : gated.claims;
  return {
    allowed: true,
    tags: [...new Set([gated.tag, ...gated.tags])].filter((tag) => tag !== null),
    descriptions: [...descriptions].filter(Boolean),
    representative: gated.representative,
    claims: shown.map((claim) => claimView(claim, sources)),
    evidence: gated.evidence.map((item) => evidenceView(item, sources)),
  };
}
