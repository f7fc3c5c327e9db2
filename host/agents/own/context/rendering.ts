import { sliceText } from "#text";

export const PRUNE_LIMIT = 8192;
const PRUNE_HEAD_CHARS = 4096;
const PRUNE_TAIL_CHARS = 1024;
const PRUNE_MARKER =
  "\n\n[……工具输出中段已裁掉以腾出上下文;需要时重新调用工具,一次只取要用的部分,但不要重跑会改动东西的命令……]\n\n";
const REQUEST_MARKER = "\n\n[……中段已省略以腾出上下文;要点见检查点……]\n\n";

/** A recorded tool output as the model reads it. */
export const outputText = (output: unknown): string =>
  typeof output === "string" ? output : output === null ? "" : (JSON.stringify(output) ?? "");

/** A long output without its middle. */
export const pruneText = (text: string, marker = PRUNE_MARKER): string =>
  text.length <= PRUNE_LIMIT
    ? text
    : sliceText(text, 0, PRUNE_HEAD_CHARS) +
      marker +
      sliceText(text, text.length - PRUNE_TAIL_CHARS);

/** A long message of the user without its middle; its end holds the id by which tools find it whole. */
export const pruneRequest = (text: string): string => pruneText(text, REQUEST_MARKER);

export const SUMMARY_OPEN_TAG = "<compacted-summary>";
export const SUMMARY_CLOSE_TAG = "</compacted-summary>";
const CHECKPOINT_PREAMBLE =
  "下面是这段对话前面部分的检查点,由程序自动生成。把它当作已经确定的背景:不要复述,也不要提到它,直接从它后面的消息继续。";

export const frameSummary = (summary: string): string =>
  `${CHECKPOINT_PREAMBLE}\n\n${SUMMARY_OPEN_TAG}\n${summary.trim()}\n${SUMMARY_CLOSE_TAG}`;
