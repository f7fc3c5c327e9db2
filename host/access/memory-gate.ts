import type { ContributionRecord, MemoryEventRecord, NodeRecord } from "#store";
import {
  parseCalendarDate,
  periodAt,
  periodStart,
  type CallPolicy,
  type CandidateReason,
  type Granularity,
  type LifecycleStatus,
  type Visibility,
} from "#vocabulary";
import { admit, refuse, type GateVerdict } from "./admission.ts";
import { isLookup, type HitContext } from "./context.ts";

export type MemoryFacts = {
  visibility: Visibility;
  callPolicy: CallPolicy;
  lifecycleStatus: LifecycleStatus;
  candidateReason: CandidateReason | null;
  validUntil: string | null;
  /** Everything that supports the memory was deposited by the calling session. */
  fromCurrentSession: boolean;
};

const CANDIDATE_TAGS: Partial<Record<CandidateReason, string>> = {
  no_evidence: "待核实",
  run_failed: "候选:整理失败",
  assistant_unconfirmed: "助手生成",
};

/** The gate for a stored memory, which knows from its contributions whose session it comes from. */
export function gateWhole(
  context: HitContext,
  row: NodeRecord | MemoryEventRecord,
  contributions: readonly ContributionRecord[],
): GateVerdict {
  const supporting = new Set(contributions.flatMap(({ sourceId }) => sourceId || []));
  const validUntil = row.scope.validUntil ?? null;
  const fromCurrentSession = supporting.size > 0 && supporting.isSubsetOf(context.sessionSourceIds);
  return gateMemory({ ...row, validUntil, fromCurrentSession }, context);
}

/** Whether this reader may see a memory at all; its claims have a gate of their own. */
export function gateMemory(memory: MemoryFacts, context: HitContext): GateVerdict {
  const { visibility, callPolicy, lifecycleStatus, candidateReason, validUntil } = memory;
  const onlyForLookup = (rule: string, tag: string): GateVerdict =>
    isLookup(context.purpose) ? admit(rule, tag) : refuse(rule);

  if (visibility === "hidden") return refuse("hidden");
  if (callPolicy === "restricted") return refuse("restricted");
  if (callPolicy === "soft_only" && !context.allowSoftOnly) return refuse("soft_only_off");
  if (memory.fromCurrentSession && !context.includeCurrentSession) return refuse("current_session");

  const isOver = validUntil !== null && endOf(validUntil) <= Date.parse(context.now);
  if (isOver || lifecycleStatus === "expired") return onlyForLookup("expired", "已失效");
  switch (lifecycleStatus) {
    case "superseded":
      return onlyForLookup("superseded", "已被取代");
    case "disputed":
      return onlyForLookup("disputed", "存在不同说法");
    case "candidate": {
      const tag = (candidateReason && CANDIDATE_TAGS[candidateReason]) ?? "候选:身份待确认";
      return onlyForLookup(`candidate:${candidateReason ?? "unknown"}`, tag);
    }
    default:
      return admit("active", callPolicy === "soft_only" ? "敏感" : null);
  }
}

const LAST_PERIOD: Record<number, Granularity> = { 4: "year", 7: "month", 10: "day" };

/** The end of a `validUntil`: "2026" lasts to the end of the year. One that can't be read never ends. */
function endOf(validUntil: string): number {
  const date = parseCalendarDate(validUntil);
  const period = LAST_PERIOD[validUntil.trim().length];
  if (!date) return Infinity;
  return period ? periodStart(periodAt(date, period) + 1, period).getTime() : date.getTime();
}
