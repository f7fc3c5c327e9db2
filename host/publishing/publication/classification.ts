import type { AssetChange, ClassificationEstimate } from "#model-results";
import { withSimplifiedWords } from "#text";
import { isOpinionKind } from "#vocabulary";

type Thresholds = { content: number; attribution: number };

/** A model's estimate with less confidence than this needs a signal from the text or the source. */
const DEFAULT_THRESHOLDS: Thresholds = { content: 0.8, attribution: 0.8 };

type HardSignal = "explicit_statement" | "reliable_user_stance" | "external_opinion";

/** Why a statement counts as knowledge or as somebody's opinion; kept with its contribution. */
export type ClassificationAudit = {
  estimate: ClassificationEstimate | null;
  thresholds: Thresholds;
  hardSignals: HardSignal[];
  decision: "unassigned" | "opinion" | "factual";
  calibrated: false;
};

export type ClassificationInput = {
  /** The statement's quotes, one a line. */
  quote: string;
  /** Whether the source itself tells that the user speaks. */
  reliableUser: boolean;
  /** Whether the statement is an outside document's own text. */
  external: boolean;
  /** The library's own thresholds; what it leaves out has the default. */
  thresholds: Partial<Thresholds> | null;
};

/** Words with which a text itself says that somebody holds a view. */
const SAYING =
  /说|认为|表示|指出|主张|觉得|同意|反对|\b(?:says?|said|thinks?|thought|believe[sd]?|argue[sd]?|(?:dis)?agree[sd]?|oppose[sd]?)\b/i;

/**
 * Decides whether a statement is knowledge or an opinion, and whether it is known whose. Entities come
 * back as they are, without an audit.
 */
export function classifyContent(
  change: AssetChange,
  { quote, reliableUser, external, thresholds: ownThresholds }: ClassificationInput,
): { change: AssetChange; audit: ClassificationAudit | null } {
  const thresholds = { ...DEFAULT_THRESHOLDS, ...ownThresholds };
  if (!Object.values(thresholds).every(isShare)) throw new Error("无效的分类/归属阈值");
  if (change.assetClass === "entity") return { change, audit: null };

  const { kind, assertedBy, stance, classification: estimate } = change;
  const isOpinion = isOpinionKind(kind);
  const hardSignals: HardSignal[] = [];
  if (isOpinion) {
    const isUser = assertedBy === "user";
    if (SAYING.test(withSimplifiedWords(quote)) && assertedBy !== "unknown")
      hardSignals.push("explicit_statement");
    if (reliableUser && isUser && stance !== "quoted") hardSignals.push("reliable_user_stance");
    if (external && !isUser && assertedBy !== "assistant") hardSignals.push("external_opinion");
  }
  const confidence = estimate?.content[isOpinion ? "opinion" : "knowledge"] ?? 1;
  const isUncertain =
    confidence < thresholds.content && hardSignals.every((signal) => signal === "external_opinion");

  const decided: AssetChange = {
    ...change,
    assetClass: isOpinion || isUncertain ? "cognition" : "knowledge",
  };
  if (isUncertain) {
    Object.assign(decided, { kind: "opinion" }, NOBODYS);
  } else if (isOpinion && external && (assertedBy === "author" || assertedBy === "unknown")) {
    Object.assign(decided, AUTHORS);
  } else if (isOpinion && estimate && hardSignals.length === 0) {
    if (holderConfidence(estimate, assertedBy) < thresholds.attribution) {
      Object.assign(decided, NOBODYS);
    }
  }
  const decision = isUncertain ? "unassigned" : isOpinion ? "opinion" : "factual";
  return {
    change: decided,
    audit: { estimate: estimate ?? null, thresholds, hardSignals, decision, calibrated: false },
  };
}

function isShare(value: unknown): boolean {
  return typeof value === "number" && value >= 0 && value <= 1;
}

type Attribution = Pick<AssetChange, "assertedBy" | "attributionBasis" | "stance">;

const NOBODYS: Attribution = {
  assertedBy: "unknown",
  attributionBasis: "unknown",
  stance: "quoted",
};

const AUTHORS: Attribution = {
  assertedBy: "author",
  attributionBasis: "source_identity",
  stance: "quoted",
};

function holderConfidence(
  { attribution }: ClassificationEstimate,
  holder: AssetChange["assertedBy"],
): number {
  if (holder === "user") return attribution.self;
  return holder === "unknown" ? attribution.unknown : attribution.other;
}
