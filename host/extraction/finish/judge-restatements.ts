import { config } from "#configuration";
import { failureForLog, inUsersLanguage, type AgentEngine } from "#engine";
import { descriptionParts } from "#publishing";
import type { ContributionRecord, SqliteStoreImpl } from "#store";
import { oneLine, shorten } from "#text";
import { z } from "zod";
import type { Attempt } from "../attempt.ts";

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

/** A verdict that isn't in the list counts as "unsure", so that the others are still used. */
const Verdict = z.enum(["restates", "independent", "unsure"]).catch("unsure");

const RestateReply = z.object({
  groups: z
    .array(
      z.object({
        group: z.number(),
        items: z.array(z.object({ item: z.string(), verdict: Verdict })).default([]),
        description: z.string().optional(),
      }),
    )
    .default([]),
});
export type GroupVerdict = z.infer<typeof RestateReply>["groups"][number];

/** A statement, and those that may only repeat it. */
export type LiveGroup = { base: ContributionRecord; pending: ContributionRecord[] };

/** The verdicts by the number of their group, or null when the model gave none. */
export async function judgeRestatements(
  { store, runId, signal }: Attempt,
  engine: AgentEngine,
  groups: readonly LiveGroup[],
): Promise<Map<number, GroupVerdict> | null> {
  const content = groups.map((group, index) => groupText(store, group, index + 1)).join("\n\n");
  try {
    const { object } = await engine.generateObject({
      system: inUsersLanguage(RESTATE_SYSTEM),
      messages: [{ role: "user", content }],
      schema: RestateReply,
      maxOutputTokens: config.KESTRILON_EXTRACT_MAX_TOKENS,
      signal,
    });
    return new Map(object.groups.map((verdict) => [verdict.group, verdict]));
  } catch (error) {
    if (!signal?.aborted) {
      const { length } = groups.flatMap(({ pending }) => pending);
      console.warn(
        `[extract] run=${runId} 复述判定失败,${length} 条留待以后:${failureForLog(error)}`,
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

/** The base is A, so the first restatement is B; numbers follow Z. */
export function labelAt(index: number): string {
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
