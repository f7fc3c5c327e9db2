import { assertionKey } from "#model-results";
import type { Assertion, ContributionRecord } from "#store";
import { normalizeName } from "#text";
import { union, type Saying } from "./saying.ts";

// Tells when two statements of one run about the same thing are one, and merges them.

/** Equal for statements that may be the same: made by the same holder, in the same sense. */
export function compatibilityKey(saying: Saying): string {
  const { assetClass, kind, assertedName } = saying;
  const key = assertionKey({ ...saying, assetClass: assetClass ?? "", kind: kind ?? "" });
  // Holders without a name are told apart by who speaks in the record.
  return assertedName ? key : JSON.stringify([key, sourceSpeakerOf(saying)]);
}

function sourceSpeakerOf({ attributes }: Saying): unknown {
  return attributes?.sourceSpeaker;
}

/** The descriptions that were folded into one, each on its own line. */
export function descriptionParts(description: string | null | undefined): string[] {
  return (description ?? "")
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
}

/** The stored statement with another mention of the same thing folded in. It keeps its name. */
export function mergeAssertionInto(
  stored: Assertion,
  incoming: Saying,
  evidenceIds: readonly string[],
): Assertion {
  const name = incoming.name ?? "";
  const { sourceSpeaker, mergedNames = [], ...attributes } = stored.attributes ?? {};
  const otherNames = new Set(mergedNames as string[]);
  if (normalizeName(name) !== normalizeName(stored.name ?? "")) otherNames.add(name);
  if (otherNames.size > 0) attributes.mergedNames = [...otherNames];
  if (sourceSpeaker === sourceSpeakerOf(incoming)) attributes.sourceSpeaker = sourceSpeaker;
  return {
    ...stored,
    attributes,
    aliases: withNewNames(stored, [name, ...(incoming.aliases ?? [])]),
    description: union(
      descriptionParts(stored.description),
      [incoming.description?.trim() ?? ""].filter(Boolean),
    ).join("\n"),
    // What is added stays as well protected as it would be on its own.
    sensitiveCategories: union(stored.sensitiveCategories, incoming.sensitiveCategories),
    evidenceIds: union(stored.evidenceIds, evidenceIds),
  };
}

function withNewNames({ name, aliases = [] }: Saying, names: readonly string[]): string[] {
  const taken = new Set([name ?? "", ...aliases].map(normalizeName));
  const added = names.filter((each) => {
    const form = normalizeName(each);
    const isNew = form !== "" && !taken.has(form);
    taken.add(form);
    return isNew;
  });
  return [...aliases, ...added];
}

/** The contribution that a restatement of this one restates: the first of a chain. */
export function restatementBaseOf({ contribId, assertion }: ContributionRecord): string {
  const mark = assertion.attributes?.restatement as { of?: unknown; state?: unknown } | undefined;
  return mark?.state === "pending" && typeof mark.of === "string" ? mark.of : contribId;
}
