import type { ArrivingMessage } from "#window/features/conversation";
import { refreshSessionLists, Store } from "#window/lib";
import {
  attachmentIdIn,
  saveToMemory,
  stagedAttachmentIds,
  stagedFiles,
  type StagedAttachment,
} from "#window/records";
import { skill } from "./new-chat.ts";
import type { Place } from "./place.ts";
import { sendMessage } from "./send-message.ts";

/** Where text and files go. The answer false, like a failure, means that they got nowhere. */
export type Destination = (
  text: string,
  items: readonly StagedAttachment[],
  place: Place,
) => Promise<boolean>;

/** The message that is about to begin a run, and its chat; "new" while that is being made. */
export const arriving = new Store<(ArrivingMessage & { sessionId: string }) | null>(null);

/** The files become records, with the text as their note. No agent hears of either. */
export const toMemory: Destination = async (note, items, place) => {
  const attachmentIds = items.map((item) => attachmentIdIn(place.sessionId, item));
  return saveToMemory(await stagedFiles(items), { ...place, note, attachmentIds });
};

const toAgent =
  (isQueued: boolean): Destination =>
  async (text, items, place) => {
    if (!text && !items.length) return false;
    const chosenSkill = skill.get();
    const way = isQueued ? "queue" : place.running ? "steer" : "start";
    const message = way === "start" && text ? { text, since: Date.now() } : null;
    const showIn = (sessionId: string) => message && arriving.set({ ...message, sessionId });
    try {
      showIn(place.sessionId ?? "new");
      const sessionId = place.sessionId ?? (await place.createSession());
      if (!sessionId) return false;
      showIn(sessionId);
      const attachmentIds = await stagedAttachmentIds(sessionId, items);
      const taken = await sendMessage({ sessionId, text, attachmentIds, skill: chosenSkill, way });
      if (taken === "start") skill.set(null);
      void refreshSessionLists();
      return true;
    } finally {
      if (message) arriving.set(null);
    }
  };

/** Begins a run, or steers the one under way. */
export const toAgentNow = toAgent(false);
/** Waits for the end of the run under way. */
export const toQueue = toAgent(true);
