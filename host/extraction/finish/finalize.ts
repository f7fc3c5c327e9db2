import { failureForLog, inUsersLanguage, type AgentEngine } from "#engine";
import { shorten, uniqueNames } from "#text";
import { z } from "zod";

const OUTPUT_LIMIT = 2000;
const TITLE_HEAD = 300;

const FINALIZE_SYSTEM = `你为一份文档写总摘要、标题和标签。输入是按段整理出的摘要。

- summary:这份文档讲了什么、得出什么结论。保留具体的人名、项目名和数字。不要逐段罗列;长短随内容而定。先用一两句话概述;确有几个主题时,用 Markdown 小标题和列表分开,段落之间空一行;材料短就只写一段。不套固定的章节,不留空标题,不写原文没有的结论和待办。只有一段摘要时不用重写,照抄或留空都可以。
- title:中文,最多 20 个字,不带句号和引号,不用“关于”“本文”“总结”开头,直接说事,像笔记的标题。
- tags:2 到 4 个概括整份文档的主题标签,从候选标签里选。候选和某个已知标签意思相同时,写已知标签的名字。不自造,不用小节名。没有候选时给空列表。`;

/** The model is asked for both, but an answer that lacks one is still used. */
const wanted = z.string().catch("");

const Finalized = z.object({
  summary: wanted,
  title: wanted,
  tags: z.array(z.string()).default([]),
});

export type FinalizeOptions = {
  /** The record's text, whose beginning sets the tone of the title. */
  head?: string;
  title?: boolean;
  /** The tags that the windows proposed, and the library's own. */
  tags?: { candidates: readonly string[]; known: readonly string[] } | null;
  signal?: AbortSignal | undefined;
};

export type FinalizeResult = {
  summary: string;
  title: string;
  tags: string[];
  /** The windows' summaries; present only where `summary` just joins them. */
  fallbackParts?: string[];
};

/** One summary, title and set of tags for the whole record. A failed call leaves the summaries joined. */
export async function finalize(
  engine: AgentEngine,
  windowSummaries: readonly string[],
  { head = "", title: isTitleWanted = false, tags = null, signal }: FinalizeOptions = {},
): Promise<FinalizeResult> {
  const summaries = windowSummaries.map((summary) => summary.trim()).filter(Boolean);
  const only = summaries.length === 1 ? summaries[0]! : null;
  if (summaries.length === 0) return { summary: "", title: "", tags: [] };
  if (only && !isTitleWanted && !tags) return { summary: only, title: "", tags: [] };

  const fallback = only
    ? { summary: only }
    : { summary: summaries.join("\n"), fallbackParts: summaries };
  const titleHead = isTitleWanted ? shorten(head.trim(), TITLE_HEAD) : "";
  const candidates = tags?.candidates.join("、");
  const known = tags?.known.join("、");
  const content = [
    only
      ? `整篇摘要:${only}`
      : summaries.map((summary, index) => `第 ${index + 1} 段:${summary}`).join("\n\n"),
    titleHead && `正文开头(只用来给标题定调,不要写进摘要):${titleHead}`,
    candidates && `候选标签:${candidates}${known && `\n已知标签:${known}`}`,
  ]
    .filter(Boolean)
    .join("\n\n");
  try {
    const { object } = await engine.generateObject({
      system: inUsersLanguage(FINALIZE_SYSTEM),
      messages: [{ role: "user", content }],
      schema: Finalized,
      maxOutputTokens: OUTPUT_LIMIT,
      signal,
    });
    const summary = only ?? object.summary.trim();
    return {
      ...(summary ? { summary } : fallback),
      title: isTitleWanted ? object.title.trim() : "",
      tags: candidates ? uniqueNames(object.tags) : [],
    };
  } catch (error) {
    if (!signal?.aborted)
      console.error(`[extract] 总摘要失败,沿用各段摘要:${failureForLog(error)}`);
    return { ...fallback, title: "", tags: [] };
  }
}
