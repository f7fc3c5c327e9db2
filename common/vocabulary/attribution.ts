import { isContent, isOpinionKind } from "./kinds.ts";

/** Who asserts a content. Who generated the record is the contribution's origin, not this. */
export const AssertedBy = [
  "user",
  "assistant",
  "author",
  "other_person",
  "organization",
  "unknown",
] as const;
export type AssertedBy = (typeof AssertedBy)[number];

/** On what the attribution rests; extraction never keeps "user_confirmed" or "behavior_inferred". */
export const AttributionBasis = [
  "explicit",
  "source_identity",
  "user_confirmed",
  "behavior_inferred",
  "unknown",
] as const;
export type AttributionBasis = (typeof AttributionBasis)[number];

/** "quoted" is reported content or material: uploading something is not endorsing it. */
export const Stance = ["endorsed", "opposed", "quoted", "undecided"] as const;
export type Stance = (typeof Stance)[number];

export const OpinionState = ["unassigned", "other", "self"] as const;
export type OpinionState = (typeof OpinionState)[number];

/** Whose experience an event is; speaking or taking part does not make someone the subject. */
export const SubjectKind = ["self", "entity", "unknown"] as const;
export type SubjectKind = (typeof SubjectKind)[number];

/** Who speaks in a verbatim chunk. */
export const SpeakerRole = ["user", "assistant", "author", "other_person", "unknown"] as const;
export type SpeakerRole = (typeof SpeakerRole)[number];

/** The fields that decide whose opinion something is, as loosely as stored rows hold them. */
export interface Attributed {
  assetClass?: string | null | undefined;
  kind?: string | null | undefined;
  assertedBy?: string | null | undefined;
  attributionBasis?: string | null | undefined;
}

const isKnown = (value: string | null | undefined) => Boolean(value) && value !== "unknown";

/** Whose opinion an assertion is, or null when it is no opinion. */
export function opinionStateOf(item: Attributed): OpinionState | null {
  if (!isContent(item)) return null;
  if (!isOpinionKind(item.kind ?? "")) return null;
  if (!isKnown(item.attributionBasis) || !isKnown(item.assertedBy)) return "unassigned";
  return item.assertedBy === "user" ? "self" : "other";
}

/** Whether an assertion speaks for the user's own position; knowledge never does. */
export function isMyCognition(item: Attributed & { stance?: string | null | undefined }): boolean {
  return (
    item.assetClass === "cognition" &&
    opinionStateOf(item) === "self" &&
    (item.stance === "endorsed" || item.stance === "opposed" || item.stance === "undecided")
  );
}
