import type { AgentEngine } from "#engine";
import { reprojectMany, withMemoryTx } from "#memory";
import { descriptionParts, mergeAssertionInto } from "#publishing";
import { nowIso, type ContributionRecord, type SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";
import type { Attempt } from "../attempt.ts";
import {
  judgeRestatements,
  labelAt,
  type GroupVerdict,
  type LiveGroup,
} from "./judge-restatements.ts";

const MOST_GROUPS = 60;

export type RestatementCounts = {
  /** Put to the model. */
  groups: number;
  merged: number;
  independent: number;
  undecided: number;
  /** Left for another time. */
  pending: number;
};

type Mark = { of: string; state: string };

/** Statements that may only repeat the base; without a usable base they stand for themselves. */
type Group = { base: ContributionRecord | null; pending: ContributionRecord[] };

/**
 * Publishing leaves open whether the same thing said twice in one record, in other words, is one
 * statement. The model settles that here, for the whole run at once.
 */
export async function resolveRestatements(
  attempt: Attempt,
  engine: AgentEngine,
): Promise<RestatementCounts> {
  const { store, runId } = attempt;
  const counts = { groups: 0, merged: 0, independent: 0, undecided: 0, pending: 0 };
  const groups = pendingRestatements(store, runId);
  if (groups.length === 0) return counts;

  const live = groups.filter((group): group is LiveGroup => group.base !== null);
  const judged = live.slice(0, MOST_GROUPS);
  counts.groups = judged.length;
  counts.pending = countPending(live.slice(MOST_GROUPS));
  const verdicts = judged.length > 0 ? await judgeRestatements(attempt, engine, judged) : null;
  if (!verdicts) counts.pending += countPending(judged);

  withMemoryTx(store, `restate:${runId}`, (changes) => {
    if (!attempt.current()) return;
    const settled = groups.filter(({ base }) => !base);
    for (const item of settled.flatMap(({ pending }) => pending)) {
      mark(store, item, "independent");
      counts.independent++;
    }
    judged.forEach((group, index) => {
      if (!verdicts) return;
      if (isUnchanged(store, group)) {
        settle(store, group, verdicts.get(index + 1), counts);
        settled.push(group);
      } else counts.pending += group.pending.length;
    });
    const memories = settled.flatMap(({ pending }) => pending.slice(0, 1));
    reprojectMany(store, memories, `restate:${runId}`, changes);
  });
  return counts;
}

function countPending(groups: readonly Group[]): number {
  return groups.reduce((sum, { pending }) => sum + pending.length, 0);
}

/** The user may have changed or redacted a statement while the model was judging it. */
function isUnchanged(store: SqliteStoreImpl, { base, pending }: LiveGroup): boolean {
  return [base, ...pending].every(
    ({ contribId, updatedAt }) => store.contributions.get(contribId)?.updatedAt === updatedAt,
  );
}

/** Always in the same order, so that a repeated run asks the same question. */
function pendingRestatements(store: SqliteStoreImpl, runId: string): Group[] {
  const pending = store.contributions
    .listByRun(runId, ["provisional"])
    .filter((item) => item.memoryKind === "node" && markOf(item)?.state === "pending");
  const groups = [...Map.groupBy(pending, (item) => markOf(item)!.of)].map(([of, items]) => {
    const base = store.contributions.get(of);
    const isLive =
      base !== null &&
      (base.status === "provisional" || base.status === "active") &&
      base.memoryId === items[0]!.memoryId;
    return { base: isLive ? base : null, pending: items.toSorted(inOrder) };
  });
  return groups.toSorted(({ base: a }, { base: b }) => (a && b ? baseOrder(a, b) : 0));
}

function byKey(keyOf: (item: ContributionRecord) => (string | number)[]) {
  return (first: ContributionRecord, second: ContributionRecord): number => {
    const [a, b] = [keyOf(first), keyOf(second)];
    const at = a.findIndex((value, index) => value !== b[index]);
    if (at < 0) return 0;
    return a[at]! < b[at]! ? -1 : 1;
  };
}

const inOrder = byKey(({ createdAt, windowIdx, assertion, contribId }) => [
  createdAt,
  windowIdx ?? 0,
  Number(assertion.attributes?.seq ?? 0),
  contribId,
]);

const baseOrder = byKey(({ createdAt, windowIdx, assertion, contribId }) => [
  createdAt,
  windowIdx ?? 0,
  assertion.name ?? "",
  Number(assertion.attributes?.seq ?? 0),
  contribId,
]);

function markOf({ assertion }: ContributionRecord): Mark | null {
  const { of, state } = (assertion.attributes?.restatement ?? {}) as Partial<Mark>;
  return typeof of === "string" && typeof state === "string" ? { of, state } : null;
}

/** Does with a group what the model found; what it did not judge stays undecided. */
function settle(
  store: SqliteStoreImpl,
  group: LiveGroup,
  verdict: GroupVerdict | undefined,
  counts: RestatementCounts,
): void {
  const byLabel = new Map(
    verdict?.items.map((item) => [item.item.trim().toUpperCase(), item.verdict]),
  );
  let { base } = group;
  let isMerged = false;
  group.pending.forEach((item, index) => {
    const found = byLabel.get(labelAt(index)) ?? "unsure";
    if (found === "restates") {
      base = mergeInto(store, base, item);
      isMerged = true;
      counts.merged++;
      return;
    }
    const state = found === "independent" ? "independent" : "undecided";
    mark(store, item, state);
    counts[state]++;
  });
  const description = verdict?.description?.trim();
  if (!isMerged || !description) return;
  const assertion = { ...base.assertion, description };
  store.contributions.updateAssertion(base.contribId, assertion, nowIso());
}

/** Reads the statement anew: the user may have changed it while the model was judging others. */
function mark(store: SqliteStoreImpl, { contribId }: ContributionRecord, state: string): void {
  const item = store.contributions.get(contribId);
  const known = item && markOf(item);
  if (!known) return;
  const attributes = { ...item.assertion.attributes, restatement: { of: known.of, state } };
  const assertion = { ...item.assertion, attributes };
  store.contributions.updateAssertion(item.contribId, assertion, nowIso());
}

/** Moves all that a restatement brings into its base and retires it; returns the new base. */
function mergeInto(
  store: SqliteStoreImpl,
  base: ContributionRecord,
  other: ContributionRecord,
): ContributionRecord {
  const at = nowIso();
  store.evidence.repointContrib(other.contribId, base.contribId);
  const known = new Set(descriptionParts(base.assertion.description).map(normalizeName));
  const added = descriptionParts(other.assertion.description).filter(
    (line) => !known.has(normalizeName(line)),
  );
  const { evidenceIds } = other.assertion;
  const saying = { ...other.assertion, description: added.join("\n") };
  const assertion = mergeAssertionInto(base.assertion, saying, evidenceIds);
  store.contributions.updateAssertion(base.contribId, assertion, at);

  const restatement = { of: markOf(other)?.of ?? base.contribId, state: "merged" };
  const attributes = { ...other.assertion.attributes, restatement };
  const retired = { ...other.assertion, attributes, evidenceIds: [] };
  store.contributions.updateAssertion(other.contribId, retired, at);
  store.contributions.setStatus([other.contribId], "retired", at);
  return { ...base, assertion, updatedAt: at };
}
