import { config } from "#configuration";

/** When a group of memories becomes a topic, and how long it stays one. */
export type HierarchyRules = {
  /** The fewest members of a new topic. */
  minMembers: number;
  /** The fewest members with which a topic that only its edges keep settles. */
  matureMembers: number;
  /** A settled topic with fewer members is dissolved. */
  dissolveMembers: number;
  /** How many days the members must stay about the same before a topic settles. */
  stableDays: number;
  /** The largest share of other members that still counts as the same. */
  maxChangeRatio: number;
  /** How alike members are at least, from 0 to 1. */
  minConfidence: number;
};

export const DEFAULT_HIERARCHY_RULES: Readonly<HierarchyRules> = {
  minMembers: 11,
  matureMembers: 11,
  dissolveMembers: 8,
  stableDays: 3,
  maxChangeRatio: 0.3,
  minConfidence: 0.75,
};

/** The most characters that one model call for the topics may carry. */
export function budgetChars(): number {
  return config.KESTRILON_EXTRACT_WINDOW_CHARS;
}
