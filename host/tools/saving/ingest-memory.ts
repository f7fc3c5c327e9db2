import type { MemoryToolInput, MemoryToolOutput } from "#memory-tools";
import type { MemoryToolContext } from "../context.ts";
import { ToolDeniedError } from "../denied.ts";
import { implement } from "../implementation.ts";
import { ingestAttachments } from "./ingest-attachments.ts";
import { ingestText } from "./ingest-text.ts";

export const ingestMemoryImpl = implement("ingest_memory", async (input, context) => {
  const { source, text, title, claimedOrigin, attachments, note } = input;
  if ([source, text, attachments].filter(Boolean).length !== 1) {
    throw new Error("ingest_memory:source / text / attachments 只能给一个");
  }
  if (attachments) return ingestAttachments(context, attachmentPathsOf(attachments), note);

  const denial = context.session?.ingestDenied({ source });
  if (denial) throw new ToolDeniedError("ingest_memory", "authorization", denial);
  return source
    ? ingestQuoted(context, source, title)
    : ingestText(context, { text: text!, title, claimedOrigin });
});

/** Saves what the user wrote, taken from the session's own record. */
async function ingestQuoted(
  context: MemoryToolContext,
  source: NonNullable<MemoryToolInput<"ingest_memory">["source"]>,
  title: string | undefined,
): Promise<MemoryToolOutput<"ingest_memory">> {
  const original = context.session?.resolveUserText(source);
  if (!original) {
    throw new Error(
      "ingest_memory:原文引用无效(只认本会话有效的用户消息,锚点须唯一且逐字匹配);请修正 messageId 或短锚点,不要重新生成全文",
    );
  }
  const { text, trimmed } = original;
  const result = await ingestText(context, { text, title, original });
  return trimmed ? { ...result, trimmed } : result;
}

type Attachments = NonNullable<MemoryToolInput<"ingest_memory">["attachments"]>;

function attachmentPathsOf(attachments: Attachments): string[] {
  const paths = attachments.map((item) => (typeof item === "string" ? item : item.path).trim());
  return paths.filter(Boolean);
}
