import { config } from "#configuration";
import { failureForLog, inUsersLanguage, type AgentEngine } from "#engine";
import { reprojectMany, withMemoryTx } from "#memory";
import { descriptionParts } from "#publishing";
import { nowIso, type ContributionRecord } from "#store";
import { z } from "zod";
import type { Attempt } from "../attempt.ts";

const DESC_MERGE_SYSTEM = `你是记忆整理助手。每一项是同一条记忆(知识、认知或实体),它的几段描述写自同一份文档的不同段落。请把每一项的描述合并成一段话。

- 只合并,不添加内容。
- 保留具体的人名、项目名、数字和结论。
- 去掉重复;互相矛盾的说法都保留,并说明矛盾。
- 最多 200 字。
- 不要出现“本段”“上文”这类指代文字本身的说法。

输出 items:每项照抄编号 item,description 写合并后的那段话。无法合并的项不写。`;

const MergedDescriptions = z.object({
  items: z.array(z.object({ item: z.number(), description: z.string() })).default([]),
});

/** Whether a description has grown line by line into something that nobody reads. */
function isOvergrown({ assertion }: ContributionRecord): boolean {
  const lines = descriptionParts(assertion.description);
  return lines.length >= 3 || (lines.length === 2 && lines.join("\n").length > 600);
}

/** Has the descriptions that several windows added to rewritten as one text each; returns how many. */
export async function summarizeDescriptions(
  attempt: Attempt,
  engine: AgentEngine,
): Promise<number> {
  const { store, runId, signal } = attempt;
  const grown = store.contributions
    .listByRun(runId, ["provisional"])
    .filter((contribution) => contribution.memoryKind === "node" && isOvergrown(contribution));
  if (grown.length === 0) return 0;

  let merged: z.infer<typeof MergedDescriptions>["items"];
  try {
    const { object } = await engine.generateObject({
      system: inUsersLanguage(DESC_MERGE_SYSTEM),
      messages: [{ role: "user", content: grown.map(itemText).join("\n\n") }],
      schema: MergedDescriptions,
      maxOutputTokens: config.KESTRILON_EXTRACT_MAX_TOKENS,
      signal,
    });
    merged = object.items;
  } catch (error) {
    if (!signal?.aborted) {
      console.warn(`[extract] run=${runId} 描述归并失败,保留原样:${failureForLog(error)}`);
    }
    return 0;
  }

  return withMemoryTx(store, `describe:${runId}`, (changes) => {
    if (!attempt.current()) return 0;
    const written: ContributionRecord[] = [];
    const unmatched: number[] = [];
    for (const { item, description } of merged) {
      const contribution = grown[item - 1];
      const text = description.trim();
      const now = contribution && store.contributions.get(contribution.contribId);
      // The user may have changed or redacted it while the model was writing.
      if (!contribution || !text || now?.updatedAt !== contribution.updatedAt) {
        unmatched.push(item);
        continue;
      }
      const assertion = { ...contribution.assertion, description: text };
      store.contributions.updateAssertion(contribution.contribId, assertion, nowIso());
      written.push(contribution);
    }
    reprojectMany(store, written, `describe:${runId}`, changes);
    const missed = unmatched.length > 0 ? `,对不上的编号 ${unmatched.join("、")}` : "";
    console.info(
      `[extract] run=${runId} 描述归并:${grown.length} 条过长,模型给出 ${merged.length} 条,写入 ${written.length} 条${missed}`,
    );
    return written.length;
  }).result;
}

function itemText({ assertion }: ContributionRecord, index: number): string {
  const lines = descriptionParts(assertion.description).map((line) => `- ${line}`);
  return [`${index + 1}. ${assertion.name ?? ""}(${assertion.kind ?? ""})`, ...lines].join("\n");
}
