import type { Assertion, ContributionRecord } from "#store";
import { isOpinion } from "./corrections.ts";
import type { ProjectedFields } from "./projection.ts";
import { hasEnded } from "./standing.ts";

type ListField =
  | "aliases"
  | "sensitiveCategories"
  | "participants"
  | "aboutEntityIds"
  | "sourceEventIds";

/** The fields of a memory that have one value each. */
type SingleField = Exclude<keyof ProjectedFields, ListField | "attributes" | "evidenceIds">;

/** An object and no list, since a field that is missing here doesn't compile. */
const SINGLE_FIELDS = Object.keys({
  name: true,
  kind: true,
  assetClass: true,
  description: true,
  stance: true,
  assertedBy: true,
  assertedName: true,
  assertedEntityId: true,
  attributionBasis: true,
  subjectKind: true,
  subjectId: true,
  evidenceLevel: true,
  scope: true,
  domain: true,
  anchorId: true,
  knowledgeState: true,
  resolutionState: true,
  supersedesId: true,
  eventType: true,
  title: true,
  body: true,
  occurredAt: true,
  timePrecision: true,
  timeStatus: true,
  proposedAt: true,
  validFrom: true,
  validTo: true,
  dueAt: true,
  actionStatus: true,
  projectId: true,
  ownerId: true,
  entityId: true,
  fromState: true,
  toState: true,
  fromNodeId: true,
  toNodeId: true,
  relation: true,
  weight: true,
} satisfies Record<SingleField, true>) as SingleField[];

type Representative = Pick<Assertion, SingleField>;

/**
 * One value for each field. A locked field has what the user set last; any other has the value of the
 * representative contribution, or else of the first contribution with one.
 */
export function representativeFields(
  valid: readonly ContributionRecord[],
  representative: ContributionRecord | undefined,
  lockedFields: readonly string[],
): Representative {
  const ofUser = valid.filter(({ origin }) => origin === "user").toReversed();
  const locked = new Set(lockedFields);
  const picked: Record<string, unknown> = {};
  for (const field of SINGLE_FIELDS) {
    const says = ({ assertion }: ContributionRecord) => assertion[field] !== undefined;
    const setByUser =
      locked.has(field) && ofUser.find((c) => c.assertion.fields?.includes(field) && says(c));
    const giver = setByUser || [representative, ...valid].find((c) => c && says(c));
    if (giver) picked[field] = giver.assertion[field];
  }
  const fields = picked as Representative;
  return isOpinion(fields) ? { ...fields, assetClass: "cognition" } : fields;
}

/** Every value of a list field once, the first contribution's first. */
export function unionOf<Field extends ListField>(
  valid: readonly ContributionRecord[],
  field: Field,
): NonNullable<Assertion[Field]> {
  const values = new Set(valid.flatMap(({ assertion }): string[] => assertion[field] ?? []));
  return [...values] as NonNullable<Assertion[Field]>;
}

/** Attributes never overwrite each other: the first contribution that has one gives its value. */
export function mergedAttributes(valid: readonly ContributionRecord[]): Record<string, unknown> {
  return Object.assign({}, ...valid.map(({ assertion }) => assertion.attributes).toReversed());
}

/** The different descriptions, the representative's first, each on its own line and in its own words. */
export function joinedDescription(
  representative: string | null | undefined,
  valid: readonly ContributionRecord[],
): string {
  const standing = valid.filter((contribution) => !hasEnded(contribution));
  const says = (standing.length > 0 ? standing : valid).map(({ assertion }) => assertion);
  const descriptions = [representative, ...says.map(({ description }) => description)];
  const distinct = new Set(descriptions.map((description) => description?.trim()));
  return [...distinct].filter(Boolean).join("\n");
}
