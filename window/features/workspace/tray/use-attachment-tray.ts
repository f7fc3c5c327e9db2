import { useState } from "react";
import type { Attachment } from "#harness";
import {
  releasePreviews,
  stageExisting,
  stageFile,
  type StagedAttachment,
} from "./staged-attachment.ts";

/** Whether files go to the agent with the message, or into the memory. */
export type TrayMode = "reference" | "memory";

export interface TrayContent {
  items: StagedAttachment[];
  mode: TrayMode;
}

const EMPTY: TrayContent = { items: [], mode: "reference" };

/** The files that wait in the composer until the user sends. */
export function useAttachmentTray() {
  const [content, setContent] = useState(EMPTY);

  const append = (items: StagedAttachment[]) =>
    setContent((now) => ({ ...now, items: [...now.items, ...items] }));

  const add = (files: readonly File[]) => append(files.map(stageFile));
  const setMode = (mode: TrayMode) => setContent((now) => ({ ...now, mode }));

  /** Takes back what a stopped turn returned. */
  const restore = (attachments: readonly Attachment[], sessionId: string) =>
    append(attachments.map((attachment) => stageExisting(sessionId, attachment)));

  function remove(id: string): void {
    releasePreviews(content.items.filter((item) => item.id === id));
    setContent((now) => ({ ...now, items: now.items.filter((item) => item.id !== id) }));
  }

  /** Empties the tray for a send; `putBack` undoes it when the send fails. */
  function take(): TrayContent {
    const taken = new Set(content.items);
    setContent((now) => ({ ...EMPTY, items: now.items.filter((item) => !taken.has(item)) }));
    return content;
  }

  /** What was dropped since stays behind them. */
  const putBack = ({ items, mode }: TrayContent) =>
    setContent((now) => (items.length ? { mode, items: [...items, ...now.items] } : now));

  return { ...content, setMode, add, restore, remove, take, putBack };
}
export type AttachmentTrayState = ReturnType<typeof useAttachmentTray>;
