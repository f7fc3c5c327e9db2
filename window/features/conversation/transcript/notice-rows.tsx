import { memo } from "react";
import { useTranslation } from "react-i18next";
import type { NoticeItem } from "#harness";
import { errorText } from "#window/lib";
import { ErrorDetails } from "#window/ui";
import { noticeText } from "./notice-text.ts";

/** A remark on the chat itself. */
export const NoticeRow = memo(function NoticeRow({ item }: { item: NoticeItem }) {
  useTranslation("agent");
  return <p className="py-1 text-center text-[11.5px] text-hint">— {noticeText(item)} —</p>;
});

/** Says why a turn failed, where its answer would stand. */
export const FailureRow = memo(function FailureRow({ item }: { item: NoticeItem }) {
  useTranslation("agent");
  const { failure } = item;
  const text = failure ? item.text : errorText(item.text);
  return (
    <div className="space-y-1.5">
      <p
        role="alert"
        className="text-[13px] leading-6 wrap-anywhere whitespace-pre-wrap text-error"
      >
        {text}
      </p>
      {(failure || text !== item.text) && <ErrorDetails error={failure?.details ?? item.text} />}
    </div>
  );
});
