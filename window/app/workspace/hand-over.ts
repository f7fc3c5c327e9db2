import type { CleanEngine } from "#api";
import {
  attachmentIdIn,
  saveToMemory,
  stagedAttachmentIds,
  stagedFiles,
  type StagedAttachment,
  type TrayContent,
} from "#window/features/workspace";
import { queryClient, queryKeys } from "#window/lib";
import { createSession } from "./create-session.ts";
import { openProfile } from "./profile-drawer.ts";
import { sendMessage } from "./send-message.ts";

/** Where the user was when he sent, whatever he opens meanwhile. */
export interface Place {
  /** The open chat; null when one has to be made first. */
  sessionId: string | null;
  /** Its agent is at work. */
  running: boolean;
  /** What reads files for the memory. */
  engine: CleanEngine | null;
  openAgent: (sessionId: string) => void;
}

async function openNewSession({ openAgent }: Place): Promise<string | null> {
  const made = await createSession();
  if (made) openAgent(made);
  return made;
}

async function save(note: string, items: readonly StagedAttachment[], place: Place) {
  const { sessionId, engine } = place;
  return saveToMemory(await stagedFiles(items), {
    engine,
    sessionId,
    createSession: () => openNewSession(place),
    onModelMissing: () => openProfile("models"),
    note,
    attachmentIds: items.map((item) => attachmentIdIn(sessionId, item)),
  });
}

async function tell(text: string, items: readonly StagedAttachment[], place: Place) {
  const sessionId = place.sessionId ?? (await openNewSession(place));
  if (!sessionId) return false;
  const attachmentIds = await stagedAttachmentIds(sessionId, items);
  await sendMessage({ sessionId, text, attachmentIds, isSteer: place.running });
  return true;
}

/**
 * Brings text and files to the agent, or files into the memory with the text as their note. False,
 * like a failure, means that they got nowhere.
 */
export async function handOver(
  text: string,
  { items, mode }: TrayContent,
  place: Place,
): Promise<boolean> {
  const isForMemory = items.length > 0 && mode === "memory";
  const isDone = await (isForMemory ? save : tell)(text, items, place);
  void queryClient.invalidateQueries({ queryKey: queryKeys.agentSessionsRoot() });
  return isDone;
}
