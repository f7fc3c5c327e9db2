import { jsonLines } from "#text";
import type { ToolOutcome } from "./tool-runtime.ts";
import type { ToolResult } from "./tool.ts";
import { truncateText } from "./truncate.ts";

/** A result as the model gets it: a text of bounded length. `save` keeps the whole of a longer one. */
export function cutOutput(
  { output, keep = "head" }: ToolResult,
  save: (text: string) => string | null,
): Omit<ToolOutcome, "isError"> {
  const whole = typeof output === "string" ? output : jsonLines(output);
  const { text, truncated, totalLines, totalBytes, keptLines, cutsLine } = truncateText(
    whole,
    keep,
  );
  if (!truncated) return { output: text };
  const spillPath = saveWhole(whole, save);
  const end = keep === "head" ? "开头" : "结尾";
  const shown = cutsLine
    ? `${Buffer.byteLength(text)} 字节(其中一行太长,没有显示完整)`
    : `${keptLines} 行`;
  // The read tool shows no more than the beginning of such a line.
  const way = cutsLine ? "用 bash 按字节分段查看" : "可用 read 分段查看";
  const where = spillPath ? `;完整内容已存到 ${spillPath},${way}` : "";
  const note = `[输出过长已截断:共 ${totalLines} 行 / ${sizeText(totalBytes)},这里只显示${end} ${shown}${where}]`;
  const parts = keep === "head" ? [text, note] : [note, text];
  return { output: parts.join("\n\n"), truncated, spillPath };
}

function saveWhole(text: string, save: (text: string) => string | null): string | null {
  try {
    return save(text);
  } catch (error) {
    console.error("[harness] 工具输出落盘失败:", error);
    return null;
  }
}

function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes}B`;
  const kilobytes = bytes / 1024;
  return kilobytes < 1024 ? `${kilobytes.toFixed(1)}KB` : `${(kilobytes / 1024).toFixed(1)}MB`;
}
