import type { Scope } from "#vocabulary";

/** The form in which names, aliases, quotes and descriptions are compared. */
export function normalizeAssetName(text: string): string {
  return text.normalize("NFKC").replace(/\s+/g, "").toLowerCase();
}

/** The metadata of an assertion, from a model's answer or from a stored contribution. */
export interface Assertion {
  assetClass: string;
  kind: string;
  assertedBy?: string | null | undefined;
  assertedName?: string | null | undefined;
  assertedEntityId?: string | null | undefined;
  assertedRef?: string | null | undefined;
  attributionBasis?: string | null | undefined;
  stance?: string | null | undefined;
  scope?: Partial<Scope> | null | undefined;
}

/**
 * Whether two assertions may be merged as restatements of one another, as far as their metadata
 * tells. An absent value is no wildcard: someone named and someone unknown are not the same.
 */
export function assertionCompatible(a: Assertion, b: Assertion): boolean {
  return assertionKey(a) === assertionKey(b);
}

/** Equal for compatible assertions, and for no others. */
export function assertionKey(item: Assertion): string {
  return JSON.stringify([
    item.assetClass,
    item.kind,
    item.assertedBy ?? "unknown",
    normalizeAssetName(item.assertedName ?? ""),
    item.assertedEntityId ?? item.assertedRef ?? "",
    item.attributionBasis ?? "unknown",
    item.stance ?? "quoted",
    scopeKey(item.scope ?? {}),
  ]);
}

function scopeKey({ level, domain, project, validUntil, noGeneralize }: Partial<Scope>): string {
  const texts = [domain, project, validUntil].map((text) => text?.trim() ?? "");
  return [level ?? "task", ...texts, noGeneralize ? "1" : "0"].join("\u0001");
}
