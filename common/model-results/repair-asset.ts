import {
  AssertedBy,
  AssetClass,
  AttributionBasis,
  DirectSignal,
  ENTITY_CONCEPT_INPUTS,
  EvidenceLevel,
  ExtractedAssetClass,
  ExtractedAssetKind,
  KnowledgeState,
  ResolutionState,
  SensitiveCategory,
  Stance,
  isKindOfClass,
  isOneOf,
} from "#vocabulary";
import { isObject } from "#text";
import { type Loose, fixEnumField, fixEnumList, fixScope, withField } from "./repair.ts";

const KIND_SYNONYMS: ReadonlyMap<string, ExtractedAssetKind> = new Map([
  ["fact", "claim"],
  ["statement", "claim"],
  ["definition", "concept"],
  ["term", "concept"],
  ["procedure", "method"],
  ["process", "method"],
  ["howto", "method"],
  ["model", "framework"],
  ["decision", "opinion"],
  ["judgment", "opinion"],
  ["judgement", "opinion"],
  ["belief", "opinion"],
  ["view", "opinion"],
  ["assumption", "hypothesis"],
  ["idea", "insight"],
  ["lesson", "reflection"],
  ["learning", "reflection"],
  ["principle", "preference"],
  ["company", "org"],
  ["organization", "org"],
  ["team", "org"],
  ["department", "org"],
  ["group", "org"],
  ["people", "person"],
  ["individual", "person"],
  ["user", "person"],
]);

/** Entities have no generic kind: a guess would be a wrong identity. */
const KIND_FALLBACK: Partial<Record<ExtractedAssetClass, ExtractedAssetKind>> = {
  knowledge: "claim",
  cognition: "opinion",
};

/** Negating beginnings of a name and what remains of them; the first that fits applies. */
const NEGATION_PREFIXES: readonly (readonly [prefix: string, positive: string])[] = [
  ["不再用", "用"],
  ["不采用", "采用"],
  ["不打算用", "用"],
  ["不打算", ""],
  ["不使用", "使用"],
  ["不用", "用"],
  ["别用", "用"],
  ["弃用", "用"],
  ["停用", "用"],
  ["不做", "做"],
  ["别做", "做"],
  ["不学", "学"],
  ["不上", "上"],
  ["不选", "选"],
  ["不要", ""],
  ["放弃", ""],
  ["拒绝", ""],
  ["反对", ""],
  ["不推荐", "推荐"],
  ["不建议", "建议"],
  ["不支持", "支持"],
  ["不接受", "接受"],
];

/**
 * Words that only whole sentences have, whose beginning doesn't negate the rest: "反对意见应该被鼓励"
 * is not against "意见应该被鼓励".
 */
const SENTENCE = /[的是会能才更最就让]|应该|需要|可以/;

/**
 * To oppose "不用会员卡" means to be against the card, as models say it, so a name that is opposed stays
 * whole only with a surer sign than "会" or "的".
 */
const SURE_SENTENCE = /是|应该|需要|可以/;

/** Repairs an asset's kind and class, and states a negated proposition positively. */
export function normalizeAssetChange(value: unknown): unknown {
  const asset = repairKind(value);
  if (!isObject(asset) || !isOneOf(ExtractedAssetClass, asset.assetClass)) return asset;
  return normalizeNegation(asset, asset.assetClass) ?? asset;
}

/** Whether an asset must be dropped because nobody can tell what it is. */
export function assetKindUnresolved(value: unknown): boolean {
  const asset = repairKind(value);
  if (!isObject(asset)) return true;
  const { assetClass, kind } = asset;
  return (
    !isOneOf(AssetClass, assetClass) || typeof kind !== "string" || !isKindOfClass(assetClass, kind)
  );
}

function repairKind(value: unknown): unknown {
  if (!isObject(value) || !isOneOf(ExtractedAssetClass, value.assetClass)) return value;
  const written = typeof value.kind === "string" ? value.kind.trim().toLowerCase() : "";
  const isConceptInput = isOneOf(ENTITY_CONCEPT_INPUTS, written);
  const kind = isConceptInput ? "concept" : recognizeKind(written, value.assetClass);
  if (!kind) return value;

  let asset = withField(value, "kind", kind);
  asset = withField(
    asset,
    "assetClass",
    isConceptInput ? "entity" : classOf(kind, value.assetClass),
  );
  if (kind !== "claim") asset = withField(asset, "knowledgeState", undefined);
  if (kind !== "question") asset = withField(asset, "resolutionState", undefined);
  return asset;
}

function recognizeKind(written: string, assetClass: ExtractedAssetClass) {
  if (isOneOf(ExtractedAssetKind, written)) return written;
  return KIND_SYNONYMS.get(written) ?? KIND_FALLBACK[assetClass];
}

/** The given class if it has the kind, else the only class that has it. */
function classOf(kind: ExtractedAssetKind, given: ExtractedAssetClass): ExtractedAssetClass {
  if (isKindOfClass(given, kind)) return given;
  const [only, another] = ExtractedAssetClass.filter((assetClass) =>
    isKindOfClass(assetClass, kind),
  );
  return only && !another ? only : given;
}

/**
 * The positive statement of a negated one, with the direction in its stance and the old wording
 * among its aliases; null when there is nothing to turn round.
 */
function normalizeNegation(asset: Loose, assetClass: ExtractedAssetClass): Loose | null {
  const { name, stance, aliases } = asset;
  if (assetClass === "entity" || typeof name !== "string") return null;
  if (stance !== "endorsed" && stance !== "opposed" && stance !== "undecided") return null;
  const negated = name.trim();
  if ((stance === "opposed" ? SURE_SENTENCE : SENTENCE).test(negated)) return null;
  const fitting = NEGATION_PREFIXES.find(
    ([prefix]) => negated.startsWith(prefix) && negated.length > prefix.length,
  );
  if (!fitting) return null;
  const positive = (fitting[1] + negated.slice(fitting[0].length)).trim();
  if (!positive) return null;
  const known: unknown[] = Array.isArray(aliases) ? aliases : [];
  return {
    ...asset,
    name: positive,
    stance: stance === "undecided" ? "undecided" : "opposed",
    aliases: known.includes(negated) ? known : [...known, negated],
  };
}

/** Repairs the enumerated fields of an asset other than its class and kind. */
export function normalizeAssetEnums(value: unknown): unknown {
  if (!isObject(value)) return value;
  let asset = fixEnumField(value, "assertedBy", AssertedBy);
  asset = fixEnumField(asset, "attributionBasis", AttributionBasis);
  asset = fixEnumField(asset, "stance", Stance);
  asset = fixEnumField(asset, "evidenceLevel", EvidenceLevel);
  asset = fixEnumField(asset, "directSignal", DirectSignal);
  asset = fixEnumField(asset, "knowledgeState", KnowledgeState);
  asset = fixEnumField(asset, "resolutionState", ResolutionState);
  asset = fixEnumList(asset, "sensitiveCategories", SensitiveCategory);
  return fixScope(asset);
}
