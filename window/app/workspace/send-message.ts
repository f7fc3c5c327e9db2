import type { AttachmentId, Snapshot } from "#harness";
import { harness, HarnessRpcError } from "#window/lib";

export interface Message {
  sessionId: string;
  text: string;
  attachmentIds: AttachmentId[];
  /** The agent is at work: the message steers it. */
  isSteer: boolean;
}

const PATIENCE_MS = 10_000;

/** The chat as it stands once it can be reached again; null when that takes too long. */
function nextSnapshot(sessionId: string): Promise<Snapshot | null> {
  return new Promise((resolve) => {
    const signal = AbortSignal.timeout(PATIENCE_MS);
    signal.addEventListener("abort", () => resolve(null));
    const stop = harness.subscribe(sessionId, {
      signal,
      onEvent(event) {
        if (event.type !== "snapshot") return;
        stop();
        resolve(event.snapshot);
      },
    });
  });
}

/** Whether a message sent at `since` has reached the chat. */
function holdsMessage(
  { transcript, run }: Pick<Snapshot, "transcript" | "run">,
  { text, attachmentIds }: Pick<Message, "text" | "attachmentIds">,
  since: number,
): boolean {
  const said = transcript.flatMap((item) =>
    item.kind === "user" && item.ts >= since ? [item] : [],
  );
  return [...said, ...run.pendingSteers].some(
    (other) =>
      other.text === text &&
      other.attachments.length === attachmentIds.length &&
      other.attachments.every(({ id }, index) => id === attachmentIds[index]),
  );
}

async function hand({ sessionId, text, attachmentIds, isSteer }: Message): Promise<void> {
  const start = () => harness.rpc("run/start", { sessionId, prompt: text, attachmentIds });
  if (!isSteer) {
    await start();
    return;
  }
  try {
    await harness.rpc("run/steer", { sessionId, text, attachmentIds });
  } catch (error) {
    // The turn ended while the user wrote: the message begins the next one.
    if (!(error instanceof HarnessRpcError) || error.reason !== "no_active_run") throw error;
    await start();
  }
}

/** Resolves once the chat has the message, and throws when it doesn't. */
export async function sendMessage(message: Message): Promise<void> {
  const since = Date.now();
  try {
    await hand(message);
  } catch (error) {
    // Only an answer tells that a message was refused. Without one, the chat itself knows.
    if (error instanceof HarnessRpcError) throw error;
    const snapshot = await nextSnapshot(message.sessionId);
    if (!snapshot || !holdsMessage(snapshot, message, since)) throw error;
  }
}
