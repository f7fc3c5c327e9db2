import type { Assertion, SettingKey, SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";
import type { AssertedBy } from "#vocabulary";

/** Who holds the views of one speaker or author, as the user has settled it for the whole record. */
export type SourceAttribution = {
  assertedBy: AssertedBy;
  assertedName: string | null;
  assertedEntityId: string | null;
};

/** The fields that tell whom a record names as the holder of a statement. */
export type NamedHolder = Pick<Assertion, "assertedBy" | "assertedName" | "attributes">;

/** The setting that keeps the attribution; null when the record gives the holder no name. */
export function sourceAttributionKey(sourceId: string, assertion: NamedHolder): SettingKey | null {
  const name = holderNameOf(assertion);
  return name ? `source-attribution:${sourceId}:${normalizeName(name)}` : null;
}

/** Whether the holder of a statement can be settled for its whole record. */
export function canApplyAttributionToSource(assertion: NamedHolder): boolean {
  return holderNameOf(assertion) !== null;
}

export function sourceAttributionOf(
  store: SqliteStoreImpl,
  sourceId: string,
  assertion: NamedHolder,
): SourceAttribution | null {
  const key = sourceAttributionKey(sourceId, assertion);
  return key === null ? null : (store.settings.get(key) as SourceAttribution | null);
}

function holderNameOf({ assertedBy, assertedName, attributes }: NamedHolder): string | null {
  const name = assertedName?.trim();
  if (name) return name;
  const speaks = assertedBy === "author" || assertedBy === "unknown" || assertedBy === "user";
  const speaker = attributes?.sourceSpeaker;
  return speaks && typeof speaker === "string" && speaker ? speaker : null;
}
