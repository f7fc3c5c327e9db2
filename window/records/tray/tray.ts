import type { Attachment } from "#harness";
import { Store, useStore } from "#window/lib";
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
const content = new Store(EMPTY);

export const isForMemory = ({
  items,
  mode,
}: {
  items: readonly unknown[];
  mode: TrayMode;
}): boolean => items.length > 0 && mode === "memory";

const change = (part: Partial<TrayContent>) => content.set({ ...content.get(), ...part });
const append = (items: StagedAttachment[]) => change({ items: [...content.get().items, ...items] });

function drop(isDropped: (item: StagedAttachment) => boolean): void {
  const { items } = content.get();
  releasePreviews(items.filter(isDropped));
  change({ items: items.filter((item) => !isDropped(item)) });
}

/** The files that wait in the composer until the user sends. */
export const tray = {
  get: content.get,
  add: (files: readonly File[]) => append(files.map(stageFile)),
  setMode: (mode: TrayMode) => change({ mode }),
  remove: (id: string) => drop((item) => item.id === id),

  /** Takes back what a stopped turn returned. */
  restore: (attachments: readonly Attachment[], sessionId: string) =>
    append(attachments.map((attachment) => stageExisting(sessionId, attachment))),

  /** Drops the files whose bytes are stored with a chat, when its library is closed. */
  dropChatFiles: () => drop(({ existing }) => existing !== null),

  /** Empties the tray for a send; `putBack` undoes it when the send fails. */
  take(): TrayContent {
    const taken = content.get();
    content.set(EMPTY);
    return taken;
  },

  /** What was dropped since stays behind them. No file that was meant for the memory turns to the agent. */
  putBack(sent: TrayContent): void {
    if (!sent.items.length) return;
    const now = content.get();
    content.set({
      items: [...sent.items, ...now.items],
      mode: isForMemory(now) ? "memory" : sent.mode,
    });
  },
};

export function useAttachmentTray() {
  return { ...useStore(content), ...tray };
}
export type AttachmentTrayState = ReturnType<typeof useAttachmentTray>;
