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
import { fixEnumField, fixEnumList, fixScope, withField } from "./repair.ts";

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

/** Whether an asset must be dropped because nobody can tell what it is. */
export function assetKindUnresolved(value: unknown): boolean {
  const asset = normalizeAssetChange(value);
  if (!isObject(asset)) return true;
  const { assetClass, kind } = asset;
  return (
    !isOneOf(AssetClass, assetClass) || typeof kind !== "string" || !isKindOfClass(assetClass, kind)
  );
}

/** Repairs an asset's kind and class. */
export function normalizeAssetChange(value: unknown): unknown {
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
