import { assertNever, type NoticeItem } from "#harness";
import { errorText, i18n } from "#window/lib";

const tokens = (count: number) => (count < 1000 ? String(count) : `${(count / 1000).toFixed(1)}k`);

/** What a notice says, in the language of the moment when the chat knows its meaning. */
export function noticeText({ text, textCode }: Pick<NoticeItem, "text" | "textCode">): string {
  const { t } = i18n;
  if (!textCode) return text;
  switch (textCode.code) {
    case "aborted":
    case "crashed":
    case "compacting":
      return t(`agent:notice.${textCode.code}`);
    case "compacted": {
      const { preTokens, postTokens } = textCode;
      if (preTokens === null || postTokens === null) return t("agent:notice.compactedPlain");
      return t("agent:notice.compacted", { pre: tokens(preTokens), post: tokens(postTokens) });
    }
    case "compact-skipped":
      return t("agent:notice.compactSkipped", { note: errorText(textCode.note) });
    case "empty-response-retry":
      return t("agent:notice.emptyRetry");
    case "repeat-tool-call":
      return t("agent:notice.repeatToolCall");
    case "new-thread":
      return t("agent:notice.newThread");
    default:
      return assertNever(textCode, "notice");
  }
}
