import { config } from "#configuration";
import { nowIso } from "#store";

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

/** Any of the rules, and the time at which they are applied. */
export type RuleOptions = Partial<HierarchyRules> & { now?: string | undefined };
export type Rules = HierarchyRules & { now: string };

/** Tier 2 groups memories; tier 1 groups the topics of tier 2. */
export type Tier = 1 | 2;

/** The fewest members of a topic of tier 1, new or old. */
const ROOT_MEMBERS = 3;
export const DAY = 86_400_000;

/** The defaults, overlaid with the rules among the options. Throws `refusal` when they make no sense. */
export function rules(options: RuleOptions = {}, refusal = "无效的主题凝聚参数"): Rules {
  const all: Rules = { ...DEFAULT_HIERARCHY_RULES, now: options.now ?? nowIso() };
  for (const rule of Object.keys(DEFAULT_HIERARCHY_RULES) as (keyof HierarchyRules)[]) {
    all[rule] = options[rule] ?? all[rule];
  }
  const isValid =
    !Number.isNaN(Date.parse(all.now)) &&
    isCount(all.minMembers, 2) &&
    isCount(all.matureMembers, all.minMembers) &&
    isCount(all.dissolveMembers, 1) &&
    Number.isFinite(all.stableDays) &&
    all.stableDays >= 0 &&
    isShare(all.maxChangeRatio) &&
    isShare(all.minConfidence);
  if (!isValid) throw new Error(refusal);
  return all;
}

/** The fewest members of a new topic. */
export function minimumOf(tier: Tier, { minMembers }: HierarchyRules): number {
  return tier === 1 ? ROOT_MEMBERS : minMembers;
}

/** The fewest members with which an automatic topic lives on. */
export function floorOf(tier: Tier, { dissolveMembers }: HierarchyRules): number {
  return tier === 1 ? ROOT_MEMBERS : dissolveMembers;
}

/** Whether members that have stayed together since this time have done so for long enough. */
export function hasSettled(stableSince: string, { now, stableDays }: Rules): boolean {
  return Date.parse(now) - Date.parse(stableSince) >= stableDays * DAY;
}

function isCount(value: number, least: number): boolean {
  return Number.isInteger(value) && value >= least;
}

function isShare(value: number): boolean {
  return value >= 0 && value <= 1;
}
