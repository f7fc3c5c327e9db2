/*
 * Fills a session storage with made-up chats for measurements. A chat is a header, stored first,
 * and then one list of events appended in a single call. The list is built from whole runs, each a
 * complete sequence from its start to its completion. The chat's index serves as its id, its
 * timestamps and the last argument of the append.
 */
import { SessionHeader, type EventBodyInput } from "#harness";
import type { SqliteSessionStorage } from "#sessions";

/** A chat of at least so many events, full of tool calls. */
export function writeChat(storage: SqliteSessionStorage, index: number, events: number): void {
  const header = SessionHeader.parse({
    sessionId: `session-${index}`,
    provider: "kestrilon",
    cwd: "/work",
    model: null,
    modeId: "read-only",
    externalRef: null,
    title: `第 ${index} 次对话`,
    createdAt: index,
    updatedAt: index,
  });
  storage.createSession(header);
  const bodies: EventBodyInput[] = [];
  // A run is never split, so the count is rounded up: a run has 25 events, and asking for 60 gives
  // three runs with 75.
  for (let run = 0; bodies.length < events; run++) bodies.push(...runEvents(`run-${run}`));
  // Every hundredth run was cut short by an exit.
  if (index % 100 === 1) bodies.push({ type: "run/started", runId: "cut", prompt: "" });
  storage.append(header.sessionId, bodies, index);
}

/** One question, four tool calls with 2,000 characters of output each, an answer. */
function runEvents(runId: string): EventBodyInput[] {
  const tools = [1, 2, 3, 4].flatMap((tool): EventBodyInput[] => {
    // The call, its start and its result carry the same ids, which ties them together. Run numbers
    // begin at 0 in each chat, so these ids repeat from one chat to the next.
    const ids = { runId, itemId: `${runId}-${tool}`, callId: `${runId}-call-${tool}` };
    return [
      { type: "turn/started", runId, turnIndex: tool },
      { type: "tool/call", ...ids, name: "read", input: { path: "notes/today.md" } },
      { type: "tool/started", ...ids, decision: "allow" },
      {
        type: "tool/result",
        ...ids,
        output: "工具输出 ".repeat(400),
        isError: false,
        status: "succeeded",
      },
      { type: "turn/completed", runId, turnIndex: tool, stopReason: "toolUse" },
    ];
  });
  const prompt = "昨天的会议里，我们决定了什么？";
  return [
    { type: "run/started", runId, prompt },
    { type: "message/user", runId, itemId: `${runId}-user`, text: prompt },
    ...tools,
    {
      type: "message/assistant",
      runId,
      itemId: `${runId}-reply`,
      text: "你们决定了三件事。".repeat(30),
      reasoning: null,
    },
    {
      type: "usage",
      runId,
      inputTokens: 9000,
      outputTokens: 400,
      costUsd: 0.01,
      contextTokens: 9400,
    },
    { type: "run/completed", runId },
  ];
}
