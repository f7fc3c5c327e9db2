import {
  ActionStatus,
  EvidenceLevel,
  ExtractedMemoryEventType,
  ExtractedRelation,
  SensitiveCategory,
  SubjectKind,
  TimePrecision,
  TimeStatus,
} from "#vocabulary";
import { isObject } from "#text";
import { assetKindUnresolved, normalizeAssetEnums } from "./repair-asset.ts";
import {
  type Loose,
  type Synonyms,
  fixEnumField,
  fixEnumList,
  fixEvidence,
  fixScope,
  pickEnum,
  stripNulls,
  withField,
} from "./repair.ts";

/** Words such as "datetime" are left out: who writes them does not know the precision. */
const TIME_PRECISION_SYNONYMS: Synonyms<TimePrecision> = new Map([
  ["quarter", "interval"],
  ["quarterly", "interval"],
  ["season", "interval"],
  ["half_year", "interval"],
  ["halfyear", "interval"],
  ["semester", "interval"],
  ["range", "interval"],
  ["period", "interval"],
  ["date", "day"],
  ["daily", "day"],
  ["days", "day"],
  ["weekly", "week"],
  ["weeks", "week"],
  ["monthly", "month"],
  ["months", "month"],
  ["yearly", "year"],
  ["annual", "year"],
  ["years", "year"],
  ["hourly", "hour"],
  ["hours", "hour"],
  ["minutes", "minute"],
  ["second", "minute"],
  ["seconds", "minute"],
]);

/** Same meaning and same direction only: a passive form here would turn its edge round. */
const RELATION_SYNONYMS: Synonyms<ExtractedRelation> = new Map([
  ["relates_to", "related_to"],
  ["related", "related_to"],
  ["associated_with", "related_to"],
  ["linked_to", "related_to"],
  ["belongs_to", "part_of"],
  ["part", "part_of"],
  ["includes", "contains"],
  ["leads_to", "causes"],
  ["instance_of", "is_a"],
  ["type_of", "is_a"],
  ["kind_of", "is_a"],
  ["replaces", "supersedes"],
  ["update", "updates"],
  ["derives_from", "derived_from"],
  ["based_on", "derived_from"],
]);

const TIMES = ["occurredAt", "proposedAt", "validFrom", "validTo", "dueAt"];

function normalizeMemoryEventChange(value: unknown): unknown {
  if (!isObject(value)) return value;
  let event = value;
  if (typeof value.eventType === "string") {
    const type = pickEnum(ExtractedMemoryEventType, value.eventType) ?? "event";
    event = withField(event, "eventType", type);
  }
  // A year alone may come as a number.
  for (const field of TIMES) {
    if (typeof value[field] === "number") event = withField(event, field, String(value[field]));
  }
  event = fixEnumField(event, "timePrecision", TimePrecision, TIME_PRECISION_SYNONYMS);
  event = fixEnumField(event, "timeStatus", TimeStatus);
  event = fixEnumField(event, "subjectKind", SubjectKind);
  event = fixEnumField(event, "actionStatus", ActionStatus);
  event = fixEnumList(event, "sensitiveCategories", SensitiveCategory);
  return fixScope(event);
}

/** The repaired edge, or null when its relation cannot be told for certain. */
function normalizeEdgeChange(value: unknown): unknown {
  if (!isObject(value)) return value;
  const relation = pickEnum(ExtractedRelation, value.relation, RELATION_SYNONYMS);
  if (!relation) return null;
  const edge = withField(value, "relation", relation);
  return fixScope(fixEnumField(edge, "evidenceLevel", EvidenceLevel));
}

/**
 * Repairs what models are known to write, so that one odd field does not cost a whole window.
 * Whatever stays wrong is left for validation to reject.
 */
export function normalizeAssetResult(value: unknown): unknown {
  if (!isObject(value)) return value;
  let result = mapList(value, "assets", (item) => normalizeAssetEnums(plainItem(item)));
  result = mapList(result, "edges", (item) => normalizeEdgeChange(plainItem(item)));
  result = mapList(result, "memory_events", (item) => normalizeMemoryEventChange(plainItem(item)));
  result = mapList(result, "dictionary", stripNulls);
  return mapList(dropUnresolvedAssets(dropNullEdges(result)), "assets", withId);
}

const plainItem = (item: unknown) => fixEvidence(stripNulls(item));

/** References may use an item's name as well, so that does for a forgotten id. */
function withId(asset: unknown): unknown {
  return isObject(asset) ? withField(asset, "id", asset.id ?? asset.name) : asset;
}

function mapList(result: Loose, field: string, repair: (item: unknown) => unknown): Loose {
  const list = result[field];
  if (!Array.isArray(list)) return result;
  const repaired = list.map(repair);
  return repaired.every((item, index) => item === list[index])
    ? result
    : { ...result, [field]: repaired };
}

function dropNullEdges(result: Loose): Loose {
  const { edges } = result;
  if (!Array.isArray(edges) || !edges.includes(null)) return result;
  return { ...result, edges: edges.filter((edge) => edge !== null) };
}

function dropUnresolvedAssets(result: Loose): Loose {
  const { assets, dropped } = result;
  if (!Array.isArray(assets)) return result;
  const unresolved = assets.filter(isObject).filter(assetKindUnresolved);
  if (unresolved.length === 0) return result;
  const gone = new Set<unknown>(unresolved);
  return {
    ...result,
    assets: assets.filter((asset) => !gone.has(asset)),
    dropped: [
      ...(Array.isArray(dropped) ? dropped : []),
      ...unresolved.map(({ id, name, kind }) => ({
        id: asText(id),
        name: asText(name),
        kind: asText(kind),
        reason: "unknown_kind",
      })),
    ],
  };
}

function asText(value: unknown): string {
  if (value === undefined) return "";
  return typeof value === "string" ? value : JSON.stringify(value);
}
