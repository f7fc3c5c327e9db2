import { ScopeLevel, isOneOf } from "#vocabulary";
import { isObject } from "#text";

// Repairs of single fields. They never change their input: a record is copied only when one of its
// fields changes, and otherwise returned as it came.

export type Loose = Readonly<Record<string, unknown>>;
export type Synonyms<T extends string> = ReadonlyMap<string, T>;

/** Fields whose empty text is a value of its own, not a missing one. */
const TEXT_FIELDS: ReadonlySet<string> = new Set([
  "name",
  "title",
  "description",
  "body",
  "summary",
  "quote",
  "note",
  "term",
  "label",
  "reason",
  "kind",
  "assetClass",
  "type",
  "relation",
]);

const isAbsent = ([field, value]: [string, unknown]) =>
  value === null || (value === "" && !TEXT_FIELDS.has(field));

/** The item without the fields by which a model writes that it has no value. */
export function stripNulls(item: unknown): unknown {
  if (!isObject(item)) return item;
  const fields = Object.entries(item);
  if (!fields.some(isAbsent)) return item;
  return Object.fromEntries(fields.filter((field) => !isAbsent(field)));
}

/** The record with a field set, or without it when the value is undefined. */
export function withField(record: Loose, field: string, value: unknown): Loose {
  if (record[field] === value) return record;
  if (value !== undefined) return { ...record, [field]: value };
  const { [field]: _removed, ...rest } = record;
  return rest;
}

/** "Half-Year" and "half year" both give "half_year". */
function enumKey(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  return value
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, "_");
}

/** The allowed value that a text certainly means, if any. */
export function pickEnum<T extends string>(
  allowed: readonly T[],
  value: unknown,
  synonyms?: Synonyms<T>,
): T | undefined {
  const key = enumKey(value);
  if (!key) return undefined;
  return isOneOf(allowed, key) ? key : synonyms?.get(key);
}

/** Corrects a field, or removes it when its meaning is uncertain, so that its default applies. */
export function fixEnumField<T extends string>(
  record: Loose,
  field: string,
  allowed: readonly T[],
  synonyms?: Synonyms<T>,
): Loose {
  if (record[field] === undefined || record[field] === null) return record;
  return withField(record, field, pickEnum(allowed, record[field], synonyms));
}

export function fixEnumList(record: Loose, field: string, allowed: readonly string[]): Loose {
  const list = record[field];
  if (!Array.isArray(list) || list.every((value) => isOneOf(allowed, value))) return record;
  const known = list
    .map((value) => pickEnum(allowed, value))
    .filter((value) => value !== undefined);
  return { ...record, [field]: [...new Set(known)] };
}

export function fixScope(record: Loose): Loose {
  if (!isObject(record.scope)) return record;
  return withField(record, "scope", fixEnumField(record.scope, "level", ScopeLevel));
}

/** Quotes may come as bare texts in place of objects, and a single one without its list. */
export function fixEvidence(item: unknown): unknown {
  if (!isObject(item)) return item;
  const { evidence } = item;
  const quotes = typeof evidence === "string" || isObject(evidence) ? [evidence] : evidence;
  if (!Array.isArray(quotes)) return item;
  if (quotes === evidence && !quotes.some((quote) => typeof quote === "string")) return item;
  const fixed = quotes.map((quote: unknown) => (typeof quote === "string" ? { quote } : quote));
  return { ...item, evidence: fixed };
}
