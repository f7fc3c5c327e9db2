import {
  modelErrorInfo,
  modelFailureText,
  redactErrorDetails,
  signedOutText,
  type ApprovalVoided,
  type ModelFailure,
  type NoticeItem,
  type SessionEventOf,
} from "#harness";
import { defineMessages, messages } from "#language";

export const noticeText = defineMessages(
  {
    voided: (reason: ApprovalVoided) =>
      `这轮已${{ interrupted: "中止", failed: "失败", completed: "结束" }[reason]},审批作废`,
    aborted: "已中止",
    crashed: "会话意外中断",
    compacting: "会话压缩中…",
    compacted: (pre: string, post: string) => `会话已压缩(${pre} → ${post} tokens)`,
    compactedPlain: "会话已压缩",
    compactSkipped: (note: string) => `未压缩:${note}`,
    emptyRetry: "模型暂未给出有效答复，正在自动恢复。",
    newThread: "Agent 在新的会话里回答了这一条，不再知道之前说过的内容。",
  },
  {
    voided: (reason: ApprovalVoided) =>
      `Turn ${{ interrupted: "stopped", failed: "failed", completed: "ended" }[reason]}; approval voided`,
    aborted: "Stopped",
    crashed: "Session interrupted unexpectedly",
    compacting: "Compacting session…",
    compacted: (pre: string, post: string) => `Session compacted (${pre} → ${post} tokens)`,
    compactedPlain: "Session compacted",
    compactSkipped: (note: string) => `Not compacted: ${note}`,
    emptyRetry: "No valid reply from the model yet; recovering automatically.",
    newThread:
      "The agent answered this in a new conversation and no longer knows what was said before.",
  },
);

type Wording = Pick<NoticeItem, "text" | "textCode">;

export function compactionResult({
  preTokens,
  postTokens,
  note,
}: SessionEventOf<"compaction/completed">): Wording {
  const text = messages(noticeText);
  const counted = preTokens !== null && postTokens !== null;
  if (note && !counted) {
    return { text: text.compactSkipped(note), textCode: { code: "compact-skipped", note } };
  }
  return {
    text: counted
      ? text.compacted(shortCount(preTokens), shortCount(postTokens))
      : text.compactedPlain,
    textCode: { code: "compacted", preTokens, postTokens },
  };
}

const shortCount = (tokens: number) =>
  tokens < 1000 ? String(tokens) : `${(tokens / 1000).toFixed(1)}k`;

/** What the user reads of a failed run; `partial` when some of its reply had been shown. */
export function failureNotice(
  error: string,
  provider: string,
  partial: boolean,
): { text: string; failure: ModelFailure } {
  const signedOut = signedOutText(provider, error);
  const info = modelErrorInfo(error);
  const kind = signedOut ? "auth" : (info.kind ?? "unknown");
  const ownText = info.message ?? error;
  // A readable sentence, from this program or of a refusal, says more than the general one for unknown failures.
  const isSentence =
    info.kind === null &&
    (info.userMessage !== undefined ||
      /[\u4e00-\u9fff]|^(?:API Error:|unexpected status) \d/.test(ownText)) &&
    !/[{}\n]/.test(ownText);
  const text =
    signedOut ?? (isSentence ? redactErrorDetails(ownText) : modelFailureText(kind, partial));
  return { text, failure: { kind, partial, details: redactErrorDetails(error) } };
}
