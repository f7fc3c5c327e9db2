import type { RecallMeta } from "#memory-tools";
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
