import { z } from "zod";
import { Attachment } from "./attachments.ts";
import { ItemId, SessionId } from "./ids.ts";
import { Count } from "./numbers.ts";
import { RunState, SessionActivity, SessionStats } from "./run-state.ts";
import { SessionHeader } from "./session-header.ts";
import { TranscriptItem } from "./transcript.ts";

/** The whole view of one session; `revision` is the position of the last event folded into it. */
export const Snapshot = z.object({
  sessionId: SessionId,
  revision: Count,
  header: SessionHeader,
  transcript: z.array(TranscriptItem),
  run: RunState,
  stats: SessionStats,
});
export type Snapshot = z.infer<typeof Snapshot>;

export const SessionListItem = SessionHeader.extend({ activity: SessionActivity });
export type SessionListItem = z.infer<typeof SessionListItem>;

/** A reference attachment that was sent but not taken into memory; `at` is the time of its message. */
export const UnsavedAttachment = z.object({
  sessionId: SessionId,
  sessionTitle: z.string().nullable(),
  attachment: Attachment,
  at: z.number(),
});
export type UnsavedAttachment = z.infer<typeof UnsavedAttachment>;

const revision = z.number();

/** What keeps a window's snapshot current. Items, run, statistics and header always come whole. */
export const UiEvent = z.discriminatedUnion("type", [
  z.object({ type: z.literal("snapshot"), snapshot: Snapshot }),
  z.object({ type: z.literal("item_started"), revision, item: TranscriptItem }),
  z.object({ type: z.literal("item_updated"), revision, item: TranscriptItem }),
  /** The item reached a final status. */
  z.object({ type: z.literal("item_finished"), revision, item: TranscriptItem }),
  z.object({ type: z.literal("item_removed"), revision, itemId: ItemId }),
  z.object({ type: z.literal("run_updated"), revision, run: RunState }),
  z.object({ type: z.literal("stats_updated"), revision, stats: SessionStats }),
  z.object({ type: z.literal("header_updated"), revision, header: SessionHeader }),
  /** A streaming fragment to append to an assistant item; never stored. */
  z.object({
    type: z.literal("delta"),
    revision,
    itemId: ItemId,
    field: z.enum(["text", "reasoning"]),
    delta: z.string(),
  }),
]);
export type UiEvent = z.infer<typeof UiEvent>;
