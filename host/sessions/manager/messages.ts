import type { Attachment, FollowupId } from "#harness";
import { refusal, SteerTurnEndedError } from "../errors.ts";
import type { LiveSession, UserMessage } from "./live-session.ts";
import { append, runningRun } from "./log-writer.ts";
import { resolveAttachment } from "./open-agent.ts";
import { queued, requireQueued, steersPending } from "./queue.ts";
import { drain, finishRun, requireContent, startRun } from "./run.ts";
import { takeTitleBack } from "./titles.ts";
import { asCommand, requireActive, requireUnblocked } from "./turns.ts";

/** Adds to the running run what the user has to say now. */
export async function steer(live: LiveSession, message: UserMessage): Promise<void> {
  requireActive(live);
  const agent = live.provider;
  if (!runningRun(live) || !agent) throw refusal("noActiveRun");
  if (!agent.steer) throw refusal("steerUnsupported", live.header.provider);
  requireContent(message);
  const attachments = message.attachments.map((attachment) => resolveAttachment(live, attachment));
  const pending = { text: message.text, attachments: message.attachments };
  append(live, [steersPending([...live.view.run.pendingSteers, pending])]);
  // An agent still busy with a stopped run would take the text for that one: it is handed over when
  // this run begins. What no model has seen by the end of the run becomes the next message.
  if (live.atWork !== runningRun(live)) return;
  try {
    await asCommand(live, async () => agent.steer?.(message.text, attachments));
  } catch (error) {
    if (error instanceof SteerTurnEndedError) return;
    // Delivered all the same, or queued by the run's end.
    const { pendingSteers } = live.view.run;
    const index = pendingSteers.findLastIndex(({ text }) => text === message.text);
    if (index < 0) return;
    append(live, [steersPending(pendingSteers.toSpliced(index, 1))]);
    throw error;
  }
}

/** Queues a message; without a running run it starts at once. */
export function followup(live: LiveSession, message: UserMessage): FollowupId {
  requireActive(live);
  requireUnblocked(live);
  requireContent(message);
  for (const attachment of message.attachments) resolveAttachment(live, attachment);
  const event = queued(live, message);
  append(live, [event]);
  drain(live);
  return event.followupId;
}

export function followupEdit(live: LiveSession, followupId: FollowupId, text: string): void {
  const { attachments } = requireQueued(live, followupId);
  requireContent({ text, attachments });
  append(live, [{ type: "followup/edited", followupId, text }]);
}

export function followupRemove(live: LiveSession, followupId: FollowupId): void {
  requireQueued(live, followupId);
  append(live, [{ type: "followup/removed", followupId }]);
}

/** Takes a queued message out of its turn: into the running run, or as the next one. */
export async function followupSteer(live: LiveSession, followupId: FollowupId): Promise<void> {
  requireActive(live);
  const message = requireQueued(live, followupId);
  if (!runningRun(live)) {
    // It leaves the queue with the run's first events, so a start that fails leaves it there.
    await startRun(live, () => ({
      ...requireQueued(live, followupId),
      left: { type: "followup/removed", followupId },
    }));
    return;
  }
  if (live.provider && !live.provider.steer)
    throw refusal("steerUnsupported", live.header.provider);
  append(live, [{ type: "followup/removed", followupId }]);
  try {
    await steer(live, message);
  } catch (error) {
    append(live, [{ type: "followup/queued", ...message, followupId, front: true }]);
    throw error;
  }
}

/**
 * Ends the running run at once, whatever its agent still does. A run that has shown nothing yet leaves
 * the conversation, and its message goes back to the user, unless `mayRetract` is false.
 */
export function abort(
  live: LiveSession,
  mayRetract = true,
): { retractedPrompt: string | null; retractedAttachments: Attachment[] } {
  const kept = { retractedPrompt: null, retractedAttachments: [] };
  const runId = runningRun(live);
  if (!runId || !live.abort) return kept;
  const { transcript, run } = live.view;
  const items = transcript.itemsOfRun(runId);
  const [first] = items;
  const prompt =
    mayRetract && items.length === 1 && first?.kind === "user" && run.pendingSteers.length === 0
      ? first
      : null;
  live.abort.abort();
  finishRun(live, { type: "run/interrupted", runId, reason: prompt ? "retract" : "abort" });
  if (prompt) takeTitleBack(live, prompt);
  drain(live);
  return prompt ? { retractedPrompt: prompt.text, retractedAttachments: prompt.attachments } : kept;
}
