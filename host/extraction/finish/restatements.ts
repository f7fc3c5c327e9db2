import { config } from "#configuration";
import { failureForLog, type AgentEngine } from "#engine";
import { reprojectMany, withMemoryTx } from "#memory";
import { descriptionParts, mergeAssertionInto } from "#publishing";
import { nowIso, type ContributionRecord, type SqliteStoreImpl } from "#store";
import { normalizeName, oneLine, shorten } from "#text";
import { z } from "zod";
import type { Attempt } from "../attempt.ts";

const MOST_GROUPS = 60;
const DESC_CAP = 300;
const QUOTE_CAP = 160;
const QUOTES_PER_ITEM = 2;
const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";

const RESTATE_SYSTEM = `你是记忆整理助手,负责判断复述。

每一组是同一条记忆(命题、主体和立场都相同),在同一份文档的不同段落里写了几次。A 是基准,请逐条判断后面的每一条:

- restates:说的和基准、或和组里前面某一条一样,只是换了说法、作了解释或举了例子,没有能单独成立的新事实、条件、要求、数字或结论。
- independent:补充了能单独成立的内容,即使话题相同。
- unsure:判断不了。

组里有 restates 时,再给出 description:把基准和这些复述合并成一段话。只合并,不添加;保留具体的人名、项目名、数字和结论;去掉重复;最多 200 字;不要出现“本段”“上文”这类指代文字本身的说法。

输出 groups:每组照抄组号 group,items 里写明每条的字母 item 和判断 verdict。判断不了的组可以不写。`;

const RestateReply = z.object({
  groups: z
    .array(
      z.object({
        group: z.number(),
        items: z
          .array(
            z.object({ item: z.string(), verdict: z.enum(["restates", "independent", "unsure"]) }),
          )
          .default([]),
        description: z.string().optional(),
      }),
    )
    .default([]),
});
type GroupVerdict = z.infer<typeof RestateReply>["groups"][number];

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
type LiveGroup = Group & { base: ContributionRecord };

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
  const verdicts = judged.length > 0 ? await judge(attempt, engine, judged) : null;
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

/** The verdicts by the number of their group, or null when the model gave none. */
async function judge(
  { store, runId, signal }: Attempt,
  engine: AgentEngine,
  groups: readonly LiveGroup[],
): Promise<Map<number, GroupVerdict> | null> {
  const content = groups.map((group, index) => groupText(store, group, index + 1)).join("\n\n");
  try {
    const { object } = await engine.generateObject({
      system: RESTATE_SYSTEM,
      messages: [{ role: "user", content }],
      schema: RestateReply,
      maxOutputTokens: config.KESTRILON_EXTRACT_MAX_TOKENS,
      signal,
    });
    return new Map(object.groups.map((verdict) => [verdict.group, verdict]));
  } catch (error) {
    if (!signal?.aborted) {
      console.warn(
        `[extract] run=${runId} 复述判定失败,${countPending(groups)} 条留待以后:${failureForLog(error)}`,
      );
    }
    return null;
  }
}

function groupText(store: SqliteStoreImpl, { base, pending }: LiveGroup, number: number): string {
  const { name, kind, stance, assertedBy, assertedName } = base.assertion;
  const speaker = assertedBy === "user" ? "用户" : (assertedName ?? assertedBy ?? "unknown");
  return [
    `${number}. 「${name ?? ""}」(${kind ?? ""};主体${speaker};立场${stance ?? "quoted"})`,
    itemLine(store, "A(基准)", base),
    ...pending.map((item, index) => itemLine(store, labelAt(index), item)),
  ].join("\n");
}

/** The base is A; behind Z come numbers. */
function labelAt(index: number): string {
  return LETTERS[index + 1] ?? `#${index + 1}`;
}

function itemLine(store: SqliteStoreImpl, label: string, item: ContributionRecord): string {
  const { name, description } = item.assertion;
  const text = descriptionParts(description).join(" ") || (name ?? "");
  const quotes = store.evidence
    .listByContrib(item.contribId)
    .filter(({ kind, status, quote }) => kind === "quote" && status === "active" && quote)
    .slice(0, QUOTES_PER_ITEM)
    .map(({ quote }) => `「${shorten(oneLine(quote ?? ""), QUOTE_CAP, "…")}」`);
  const quoted = quotes.length > 0 ? ` | 引文:${quotes.join(" ")}` : "";
  return `   ${label}:${shorten(text, DESC_CAP, "…")}${quoted}`;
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

function mark(store: SqliteStoreImpl, item: ContributionRecord, state: string): void {
  const known = markOf(item);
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
