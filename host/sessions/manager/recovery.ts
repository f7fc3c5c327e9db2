import { asItemId, type CallId, type EventBodyInput, type ItemId, type RunId } from "#harness";
import { defineMessages, messages } from "#language";
import type { LiveSession } from "./live-session.ts";
import { runningRun } from "./log-writer.ts";
import { steersQueued } from "./queue.ts";

const text = defineMessages(
  { compactionCut: "中途停止" },
  { compactionCut: "stopped before it finished" },
);

/** What closes a log that an exit cut short; nothing when it is whole. */
export function closingEvents(live: LiveSession): EventBodyInput[] {
  const runId = runningRun(live);
  if (!runId) return compactionEnd(live);
  return [
    ...missingResults(live, runId),
    ...compactionEnd(live),
    ...steersQueued(live),
    { type: "run/interrupted", runId, reason: "recovery" },
  ];
}

/** The end of a compaction that nobody will finish any more. */
export function compactionEnd({ view: { transcript } }: LiveSession): EventBodyInput[] {
  if (!transcript.compacting) return [];
  const runId = transcript.get(transcript.compacting)?.runId ?? null;
  const note = messages(text).compactionCut;
  return [{ type: "compaction/completed", runId, preTokens: null, postTokens: null, note }];
}

/**
 * A result for every tool call of a run that has none, so that the next run's model finds each call
 * answered. A call that had started may have done its work: its outcome is unknown.
 */
function missingResults({ events, header, sessions }: LiveSession, runId: RunId): EventBodyInput[] {
  // Only the own agent tells when a call starts: those of the others have to count as started.
  const called = header.provider === "kestrilon" ? "waiting" : "started";
  // Calls that only the reply names come first: the run ended before they were registered.
  const announced = new Map<CallId, { name: string; input: unknown }>();
  const calls = new Map<CallId, { itemId: ItemId; state: "waiting" | "started" | "settled" }>();
  for (const event of events) {
    if (!("runId" in event) || event.runId !== runId) continue;
    if (event.type === "message/assistant") {
      for (const block of event.blocks ?? []) {
        if (block.type !== "toolCall" || calls.has(block.id)) continue;
        announced.set(block.id, { name: block.name, input: block.args });
      }
    } else if (event.type === "tool/call") {
      calls.set(event.callId, { itemId: event.itemId, state: called });
      announced.delete(event.callId);
    } else if (event.type === "tool/started" || event.type === "tool/result") {
      const call = calls.get(event.callId);
      if (call) call.state = event.type === "tool/result" ? "settled" : "started";
    }
  }

  const resultOf = (callId: CallId, itemId: ItemId, started: boolean): EventBodyInput => ({
    type: "tool/result",
    runId,
    itemId,
    callId,
    output: started ? "进程在工具执行中重启,结果不明" : "进程重启,工具没有执行",
    isError: true,
    status: started ? "unknown" : "cancelled",
  });
  const unregistered = [...announced].flatMap(([callId, call]): EventBodyInput[] => {
    const itemId = asItemId(sessions.newId());
    return [{ type: "tool/call", runId, itemId, callId, ...call }, resultOf(callId, itemId, false)];
  });
  const unanswered = [...calls].flatMap(([callId, { itemId, state }]) =>
    state === "settled" ? [] : [resultOf(callId, itemId, state === "started")],
  );
  return [...unregistered, ...unanswered];
}
