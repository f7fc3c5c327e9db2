import type { AttachmentId, Snapshot } from "#harness";
import { harness, HarnessRpcError } from "#window/lib";

/** A message begins a run, steers the one under way, or waits for its end. */
type Way = "start" | "steer" | "queue";

export interface Message {
  sessionId: string;
  text: string;
  attachmentIds: AttachmentId[];
  /** Counts only when the message begins a run. */
  skill?: string | null;
  way: Way;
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
  return [...said, ...run.pendingSteers, ...run.queued].some(
    (other) =>
      other.text === text &&
      other.attachments.length === attachmentIds.length &&
      other.attachments.every(({ id }, index) => id === attachmentIds[index]),
  );
}

/** A run may end or begin while the user writes: the refusals that tell so, and the way that is left. */
const OTHER_WAY: Partial<Record<string, Way>> = {
  no_active_run: "start",
  run_in_progress: "queue",
  steer_unsupported: "queue",
};

async function hand(message: Message): Promise<Way> {
  const { sessionId, text, attachmentIds, skill, way } = message;
  try {
    if (way === "start")
      await harness.rpc("run/start", {
        sessionId,
        prompt: text,
        attachmentIds,
        ...(skill && { skill }),
      });
    else
      await harness.rpc(way === "steer" ? "run/steer" : "run/followup", {
        sessionId,
        text,
        attachmentIds,
      });
    return way;
  } catch (error) {
    const other =
      error instanceof HarnessRpcError && way !== "queue" && OTHER_WAY[error.reason ?? ""];
    if (!other || other === way) throw error;
    return hand({ ...message, way: other });
  }
}

/** Resolves to the way in which the chat has taken the message, and throws when it hasn't. */
export async function sendMessage(message: Message): Promise<Way> {
  const since = Date.now();
  try {
    return await hand(message);
  } catch (error) {
    // Only an answer tells that a message was refused. Without one, the chat itself knows.
    if (error instanceof HarnessRpcError) throw error;
    const snapshot = await nextSnapshot(message.sessionId);
    if (!snapshot || !holdsMessage(snapshot, message, since)) throw error;
    return message.way;
  }
}
