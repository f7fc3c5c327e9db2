import { memo } from "react";
import { assertNever, type AssistantItem, type TranscriptItem } from "#harness";
import { MarkdownMessage } from "#window/markdown";
import { ApprovalNote } from "./approval-note.tsx";
import { FailureRow, NoticeRow } from "./notice-rows.tsx";
import { Reasoning } from "./reasoning.tsx";
import { ToolRow } from "./tool-row.tsx";
import { UserRow } from "./user-row.tsx";

const Reply = memo(function Reply({ item }: { item: AssistantItem }) {
  const { text, reasoning, status } = item;
  const isStreaming = status === "streaming";
  return (
    <>
      {reasoning && <Reasoning text={reasoning} open={isStreaming && !text} />}
      {(text || isStreaming) && (
        <div className="text-[14px] leading-[1.9]">
          <MarkdownMessage variant="reply" text={text} streaming={isStreaming} />
        </div>
      )}
    </>
  );
});

/** One thing that happened in a turn. */
export function AgentItem({ item }: { item: TranscriptItem }) {
  switch (item.kind) {
    case "assistant":
      return <Reply item={item} />;
    case "tool":
      return <ToolRow item={item} />;
    case "approval":
      return <ApprovalNote item={item} />;
    case "user":
      return <UserRow item={item} />;
    case "notice":
      return item.tone === "failed" ? <FailureRow item={item} /> : <NoticeRow item={item} />;
    case "ingest":
      return null; // Always a group of its own.
    default:
      return assertNever(item, "transcript item");
  }
}
