import type { MemoryHit, RecallMeta } from "#memory-tools";
import { localDay } from "#publishing";
import type { SqliteStoreImpl } from "#store";
import { compareTexts } from "#text";
import type { SemanticRecallResult } from "./request.ts";

/** What a model must know so that it doesn't take a short answer for everything there is. */
export function notesFor(
  status: RecallMeta["status"],
  unfinishedSources: number,
  terms: number,
): string[] {
  const notes: string[] = [];
  if (status === "empty") {
    notes.push(
      terms > 0 ? "没有命中;这不等于库里没有——同义换词或查词典后可再试" : "query 没有可检索的词",
    );
  }
  if (status === "truncated") notes.push("结果被 limit / budgetChars 截断,不是库里只有这些");
  if (unfinishedSources > 0) {
    notes.push(`范围内还有 ${unfinishedSources} 份来源未整理完,那里可能有相关内容也可能没有`);
  }
  return notes;
}

export function semanticNote(status: SemanticRecallResult["status"]): string[] {
  if (status === "ready") return [];
  return [
    status === "indexing"
      ? "语义索引/模型准备中，本次只覆盖已准备的检索内容"
      : "语义检索暂不可用，本次使用关键词检索",
  ];
}

const MOST_DATES = 20;

/**
 * When the records behind the hits were saved. People change their minds, and hits carry no date by which a
 * model could tell the view that holds from the earlier one.
 */
export function datesNote(store: SqliteStoreImpl, hits: readonly MemoryHit[]): string[] {
  const titles = new Map<string, string>();
  for (const hit of hits) {
    for (const { sourceId, sourceTitle } of hit.type === "chunk" ? [hit] : hit.claims) {
      if (sourceId && sourceTitle) titles.set(sourceId, sourceTitle);
    }
  }
  const records = [...store.sources.getMany([...titles.keys()]).values()].toSorted((a, b) =>
    compareTexts(b.capturedAt, a.capturedAt),
  );
  const days = records.map(({ capturedAt }) => localDay(capturedAt));
  if (new Set(days).size < 2) return [];
  const dates = records.map(({ sourceId }, at) => `${days[at]}「${titles.get(sourceId)}」`);
  return [`记录的存入日期,新的在前:${dates.slice(0, MOST_DATES).join("、")}`];
}
