import { assistantRecallable, type ProjectedClaim } from "#memory";
import { isMyCognition, type AssetClass } from "#vocabulary";
import { admit, refuse, type GateVerdict } from "./admission.ts";
import { isLookup, type HitContext } from "./context.ts";

export type ClaimFacts = Pick<
  ProjectedClaim,
  | "origin"
  | "assertedBy"
  | "attributionBasis"
  | "stance"
  | "evidenceLevel"
  | "hasMatched"
  | "provisional"
  | "kind"
> & {
  assetClass: AssetClass | null | undefined;
  /** The claim's source was deposited by the calling session. */
  fromCurrentSession: boolean;
  /** The claim rests on text that this reader may not see. */
  restrictedSpan: boolean;
};

/** Whether this reader may see one claim of a memory that it may see. */
export function gateClaim(claim: ClaimFacts, context: HitContext): GateVerdict {
  const { purpose } = context;
  if (claim.restrictedSpan) return refuse("restricted_span");
  if (claim.fromCurrentSession && !context.includeCurrentSession) return refuse("current_session");
  if (!claim.hasMatched) {
    return isLookup(purpose) ? admit("no_evidence", "待核实") : refuse("no_evidence");
  }
  if (claim.assertedBy === "assistant") {
    if (isLookup(purpose)) return admit("assistant_unconfirmed", "助手生成");
    const isRecallable = purpose === "background" && assistantRecallable(claim.assetClass);
    return isRecallable
      ? admit("assistant_knowledge", "助手整理")
      : refuse("assistant_unconfirmed");
  }
  if (purpose === "user_view" && !isMyCognition(claim)) return refuse("not_user_stance");
  return admit(purpose, tagFor(claim));
}

/** How a claim is to be taken: not settled yet, inferred, somebody else's. */
export function tagFor(
  claim: Pick<ClaimFacts, "provisional" | "evidenceLevel" | "assertedBy" | "stance">,
): string | null {
  const labels = [
    claim.provisional && "整理中",
    claim.evidenceLevel === "inferred" && "推断",
    holderLabel(claim),
  ];
  return labels.filter(Boolean).join(" · ") || null;
}

function holderLabel({ assertedBy, stance }: Pick<ClaimFacts, "assertedBy" | "stance">) {
  if (assertedBy === "author") return "资料:作者指出";
  if (assertedBy === "other_person" || assertedBy === "organization") return "他人观点";
  return assertedBy === "unknown" || stance === "quoted" ? "资料" : null;
}
