import {
  asItemId,
  assertNever,
  isExtEvent,
  type ApprovalVoided,
  type CallId,
  type ItemId,
  type NoticeItem,
  type RunId,
  type SessionEvent,
  type SessionEventOf,
  type ToolItem,
} from "#harness";
import { messages } from "#language";
import { compactionResult, failureNotice, noticeText } from "./notices.ts";
import type { Transcript } from "./transcript.ts";

/** Brings the transcript to where it stands after one event. */
export function applyToTranscript(transcript: Transcript, event: SessionEvent): void {
  if (isExtEvent(event)) {
    if (event.type === "ext/claude/subagent") addSubagentText(transcript, event.data);
    return;
  }
  switch (event.type) {
    case "message/user": {
      const { itemId: id, runId, ts, text, skill, attachments } = event;
      transcript.put({
        kind: "user",
        id,
        runId,
        ts,
        text,
        ...(skill ? { skill } : {}),
        attachments,
      });
      return;
    }
    case "steer": {
      const { itemId: id, runId, ts, text, attachments } = event;
      transcript.put({ kind: "user", id, runId, ts, text, steer: true, attachments });
      return;
    }
    case "message/assistant-started": {
      const { itemId: id, runId, ts } = event;
      if (transcript.get(id)) return;
      transcript.put({
        kind: "assistant",
        id,
        runId,
        ts,
        text: "",
        reasoning: null,
        status: "streaming",
      });
      return;
    }
    case "message/assistant": {
      const { itemId: id, runId, ts, text, reasoning, interrupted } = event;
      transcript.put({
        kind: "assistant",
        id,
        runId,
        ts,
        text,
        reasoning,
        status: "done",
        ...(interrupted ? { interrupted } : {}),
      });
      return;
    }
    case "message/system": {
      const { itemId: id, runId, ts, reason: code } = event;
      const text = code === "empty-response-retry" ? messages(noticeText).emptyRetry : event.text;
      transcript.put({ kind: "notice", id, runId, ts, tone: "info", text, textCode: { code } });
      return;
    }
    case "tool/call": {
      const { itemId: id, runId, ts, callId, name, input } = event;
      transcript.put({ kind: "tool", id, runId, ts, callId, name, input, status: "running" });
      return;
    }
    case "tool/result":
      finishTool(transcript, event);
      return;
    case "approval/asked": {
      const { itemId: id, runId, ts, request } = event;
      markToolAwaiting(transcript, request.callId, true);
      transcript.put({ kind: "approval", id, runId, ts, request, status: "pending" });
      return;
    }
    case "approval/decided": {
      const item = transcript.get(event.itemId);
      if (item?.kind !== "approval") return;
      markToolAwaiting(transcript, item.request.callId, false);
      transcript.put({ ...item, decision: event.decision, status: "decided" });
      return;
    }
    case "compaction/started": {
      const { runId, ts, seq } = event;
      const id = asItemId(`compact:${seq}`);
      const text = messages(noticeText).compacting;
      transcript.put({
        kind: "notice",
        id,
        runId,
        ts,
        tone: "info",
        text,
        textCode: { code: "compacting" },
      });
      transcript.compacting = id;
      return;
    }
    case "compaction/completed": {
      const { runId, ts, seq } = event;
      const open = transcript.compacting && transcript.get(transcript.compacting);
      const notice: Omit<NoticeItem, "text"> =
        open?.kind === "notice"
          ? open
          : { kind: "notice", id: asItemId(`compact:${seq}`), runId, ts, tone: "info" };
      transcript.put({ ...notice, ...compactionResult(event) });
      transcript.compacting = null;
      return;
    }
    case "ingest/recorded": {
      const { itemId: id, runId, ts, origin, title, jobId, note } = event;
      const { sources, duplicates, rejected, attachments } = event;
      const files = { sources, duplicates, rejected, attachments };
      transcript.put({ kind: "ingest", id, runId, ts, origin, title, jobId, note, ...files });
      return;
    }
    case "session/external-ref":
      followThread(transcript, event);
      return;
    case "context/boundary":
      // The user knows of it.
      transcript.thread = null;
      return;
    case "run/completed":
      settleRun(transcript, event.runId, "completed");
      return;
    case "run/failed":
      failRun(transcript, event);
      return;
    case "run/interrupted":
      interruptRun(transcript, event);
      return;
    case "session/created":
    case "session/mode-changed":
    case "session/model-changed":
    case "session/cwd-changed":
    case "run/started":
    case "turn/started":
    case "turn/completed":
    case "tool/started":
    case "followup/queued":
    case "followup/edited":
    case "followup/removed":
    case "followup/consumed":
    case "usage":
    case "provider/raw":
    case "provider/retry":
    case "memory/context-invalidated":
    case "memory/soft-only-allowed":
      return;
    default:
      assertNever(event, "session event");
  }
}

function addSubagentText(transcript: Transcript, data: unknown): void {
  const { parentToolUseId, text } = (data ?? {}) as { parentToolUseId?: ItemId; text?: unknown };
  const item = parentToolUseId && transcript.get(parentToolUseId);
  if (item?.kind !== "tool" || typeof text !== "string") return;
  transcript.put({ ...item, subagent: [...(item.subagent ?? []), text] });
}

/** After a restore, or once a coding agent has cleared away an old conversation, it goes on in a new one. */
function followThread(
  transcript: Transcript,
  { seq, ts, externalRef }: SessionEventOf<"session/external-ref">,
): void {
  const isAnother = transcript.thread !== null && transcript.thread !== externalRef;
  transcript.thread = externalRef;
  if (!isAnother) return;
  transcript.put({
    kind: "notice",
    id: asItemId(`thread:${seq}`),
    runId: null,
    ts,
    tone: "info",
    text: messages(noticeText).newThread,
    textCode: { code: "new-thread" },
  });
}

function finishTool(transcript: Transcript, event: SessionEventOf<"tool/result">): void {
  const { itemId: id, runId, ts, callId, output, isError, truncated, spillPath } = event;
  const known = transcript.get(id);
  // A result whose call was never seen still gets its row.
  const call: ToolItem =
    known?.kind === "tool"
      ? known
      : { kind: "tool", id, runId, ts, callId, name: "?", input: null, status: "running" };
  const outcome = event.status ?? (isError ? "failed" : "succeeded");
  transcript.put({
    ...call,
    output,
    isError,
    status: outcome === "succeeded" ? "done" : outcome,
    ...(truncated ? { truncated } : {}),
    ...(spillPath ? { spillPath } : {}),
  });
}

/** Moves the tool row of a call into "awaiting_approval", or back out of it. */
function markToolAwaiting(
  transcript: Transcript,
  callId: CallId | undefined,
  awaiting: boolean,
): void {
  const item = callId && transcript.toolOfCall(callId);
  const [from, to] = awaiting
    ? (["running", "awaiting_approval"] as const)
    : (["awaiting_approval", "running"] as const);
  if (item?.status === from) transcript.put({ ...item, status: to });
}

/** Closes what a run left open: after its end nothing streams and no approval waits. */
function settleRun(transcript: Transcript, runId: RunId, reason: ApprovalVoided): void {
  for (const item of transcript.itemsOfRun(runId)) {
    if (
      item.kind === "tool" &&
      (item.status === "running" || item.status === "awaiting_approval")
    ) {
      if (reason !== "completed") transcript.put({ ...item, status: "failed" });
    } else if (item.kind === "assistant" && item.status === "streaming") {
      transcript.put({ ...item, status: reason === "failed" ? "failed" : "done" });
    } else if (item.kind === "approval" && item.status === "pending") {
      const message = messages(noticeText).voided(reason);
      transcript.put({
        ...item,
        status: "decided",
        decision: { behavior: "deny", scope: "once", message },
        voided: reason,
      });
    }
  }
}

function interruptRun(transcript: Transcript, event: SessionEventOf<"run/interrupted">): void {
  const { runId, reason } = event;
  if (reason === "retract") {
    transcript.removeRun(runId);
    return;
  }
  settleRun(transcript, runId, "interrupted");
  const code = reason === "abort" ? "aborted" : "crashed";
  putRunNotice(transcript, event, {
    tone: "interrupted",
    text: messages(noticeText)[code],
    textCode: { code },
  });
}

function failRun(transcript: Transcript, event: SessionEventOf<"run/failed">): void {
  const partial = transcript
    .itemsOfRun(event.runId)
    .some((item) => item.kind === "assistant" && item.text.trim() !== "");
  settleRun(transcript, event.runId, "failed");
  const notice = failureNotice(event.error, transcript.provider, partial);
  putRunNotice(transcript, event, { tone: "failed", ...notice });
}

function putRunNotice(
  transcript: Transcript,
  { runId, ts }: { runId: RunId; ts: number },
  notice: Pick<NoticeItem, "tone" | "text" | "textCode" | "failure">,
): void {
  transcript.put({ kind: "notice", id: asItemId(`${runId}:notice`), runId, ts, ...notice });
}
