import { expect, test } from "vitest";
import {
  parseStoredEventBody,
  SessionHeader,
  type ItemId,
  type SessionEvent,
  type TranscriptItem,
} from "#harness";
import { emptyView, fold, type SessionView } from "#sessions";

const headerOf = (provider: string) =>
  SessionHeader.parse({
    sessionId: "s",
    provider,
    cwd: "/w",
    model: null,
    modeId: "default",
    externalRef: null,
    title: null,
    createdAt: 0,
    updatedAt: 0,
  });

/** A stored log whose events happened at the time of their position. */
const log = (bodies: object[]): SessionEvent[] =>
  bodies.map((body, index) => ({
    seq: index + 1,
    sessionId: headerOf("").sessionId,
    ts: index + 1,
    parentSeq: index || null,
    ...parseStoredEventBody(body),
  }));

/** Folds a log, and beside it keeps a window's copy from nothing but the reported changes. */
function view(bodies: object[], provider = "kestrilon") {
  const state = emptyView(headerOf(provider));
  const shown = new Map<ItemId, TranscriptItem>();
  const copy = { run: state.run, stats: state.stats };
  for (const event of log(bodies)) {
    const changes = fold(state, event);
    for (const id of changes.removed) expect(shown.delete(id)).toBe(true);
    for (const { item, isNew } of changes.items) {
      expect(shown.has(item.id)).toBe(!isNew);
      shown.set(item.id, item);
    }
    if (changes.run) copy.run = state.run;
    if (changes.stats) copy.stats = state.stats;
  }
  expect([...shown.values()]).toEqual(state.transcript.items());
  expect(copy).toEqual({ run: state.run, stats: state.stats });
  return state;
}

const brief = ({ transcript }: SessionView) =>
  transcript.items().map((item) => {
    const what = "text" in item ? item.text : item.kind === "tool" ? item.name : item.id;
    return "status" in item ? `${item.kind} ${what}: ${item.status}` : `${item.kind} ${what}`;
  });

const r1 = (itemId: string) => ({ runId: "r1", itemId });
const start = (runId: string, text: string) => [
  { type: "run/started", runId, prompt: text },
  { type: "message/user", runId, itemId: `${runId}-prompt`, text },
];
const ask = (itemId: string, callId?: string) => ({
  type: "approval/asked",
  ...r1(itemId),
  request: {
    id: `${itemId}-id`,
    provider: "kestrilon",
    name: "shell",
    kind: "tool",
    title: "Run",
    callId,
  },
});
const call = (itemId: string, callId: string) => ({
  type: "tool/call",
  ...r1(itemId),
  callId,
  name: itemId,
  input: {},
});
const result = (itemId: string, more: object = {}) => ({
  type: "tool/result",
  ...r1(itemId),
  callId: `${itemId}-call`,
  output: "out",
  isError: false,
  ...more,
});

const card = {
  type: "ingest/recorded",
  runId: null,
  itemId: "card",
  origin: "upload",
  title: "notes",
  jobId: "job",
  sources: [{ sourceId: "s", title: "notes.md" }],
};

test("a conversation reads from its log as it was", () => {
  const state = view([
    { type: "session/created", provider: "kestrilon", cwd: "/w", model: null, modeId: "default" },
    ...start("r1", "hello"),
    { type: "message/assistant-started", ...r1("reply") },
    { type: "steer", ...r1("steer"), text: "shorter" },
    { type: "message/assistant", ...r1("reply"), text: "hi", reasoning: "hm" },
    call("shell", "shell-call"),
    ask("approval", "shell-call"),
    { type: "followup/queued", followupId: "f1", text: "later" },
    { type: "followup/queued", followupId: "f2", text: "sooner", front: true },
    {
      type: "approval/decided",
      ...r1("approval"),
      approvalId: "approval-id",
      decision: { behavior: "allow" },
    },
    result("shell", { truncated: true, spillPath: "/spill" }),
    result("unseen", { isError: true }),
    { type: "followup/edited", followupId: "f1", text: "much later" },
    { type: "followup/removed", followupId: "f2" },
    {
      type: "usage",
      runId: "r1",
      inputTokens: 10,
      outputTokens: 5,
      costUsd: 0.5,
      contextTokens: 15,
      contextWindow: 99,
    },
    {
      type: "usage",
      runId: "r1",
      inputTokens: 1,
      outputTokens: 1,
      costUsd: null,
      reasoningTokens: 3,
    },
    { type: "run/completed", runId: "r1" },
    card,
    { type: "compaction/started", runId: null, trigger: "manual" },
    { type: "compaction/completed", runId: null, preTokens: 12345, postTokens: 999, note: null },
    {
      type: "memory/context-invalidated",
      runId: null,
      libraryId: "l",
      revision: 2,
      hits: 1,
      reason: "changed",
    },
  ]);
  expect(brief(state)).toEqual([
    "user hello",
    "assistant hi: done",
    "user shorter",
    "tool shell: done",
    "approval approval: decided",
    "tool ?: failed",
    "ingest card",
    "notice 会话已压缩(12.3k → 999 tokens)",
  ]);
  expect(state.transcript.items()[3]).toMatchObject({
    output: "out",
    truncated: true,
    spillPath: "/spill",
  });
  expect(state.run).toEqual({
    runId: "r1",
    status: "completed",
    startedAt: 2,
    endedAt: 18,
    error: null,
    pendingApprovals: [],
    pendingSteers: [],
    queued: [{ id: "f1", text: "much later", attachments: [] }],
    contextUsage: { used: 999, window: 99 },
    memoryStale: true,
    softOnlyAllowed: false,
    contextGeneration: 0,
  });
  expect(state.stats).toEqual({
    runs: 1,
    userMessages: 1,
    assistantMessages: 1,
    toolCalls: 1,
    approvals: 1,
    inputTokens: 11,
    outputTokens: 6,
    costUsd: 0.5,
    cacheReadTokens: 0,
    cacheWriteTokens: 0,
    reasoningTokens: 3,
  });
});

const open = [
  ...start("r1", "go"),
  { type: "message/assistant-started", ...r1("reply") },
  call("shell", "shell-call"),
  call("read", "read-call"),
  ask("approval", "shell-call"),
];

test("a tool waits while its approval does", () => {
  const state = view(open);
  expect(brief(state).slice(2)).toEqual([
    "tool shell: awaiting_approval",
    "tool read: running",
    "approval approval: pending",
  ]);
  expect(state.run.pendingApprovals).toEqual(["approval"]);
});

test.each([
  [{ type: "run/completed" }, "completed", ["done", "awaiting_approval", "running"], undefined],
  [
    { type: "run/failed", error: "500" },
    "failed",
    ["failed", "failed", "failed"],
    "模型服务暂时不可用，请稍后重试。",
  ],
  [
    { type: "run/interrupted", reason: "abort" },
    "interrupted",
    ["done", "failed", "failed"],
    "已中止",
  ],
  [
    { type: "run/interrupted", reason: "recovery" },
    "interrupted",
    ["done", "failed", "failed"],
    "会话意外中断",
  ],
])("after %j nothing of the run stays open", (end, reason, statuses, notice) => {
  const state = view([...open, { ...end, runId: "r1" }]);
  const [, reply, shell, read, approval, last] = state.transcript.items();
  expect([reply, shell, read]).toMatchObject(statuses.map((status) => ({ status })));
  expect(approval).toMatchObject({
    status: "decided",
    voided: reason,
    decision: { behavior: "deny", scope: "once" },
  });
  expect(last && "text" in last ? last.text : undefined).toBe(notice);
  expect(state.run).toMatchObject({ status: reason, pendingApprovals: [] });
});

test("a retracted run leaves the view and the sums, its queue stays", () => {
  const state = view([
    ...start("r0", "first"),
    { type: "run/completed", runId: "r0" },
    { type: "followup/queued", followupId: "f", text: "next" },
    ...start("r1", "second"),
    { type: "steer", ...r1("steer"), text: "more" },
    { type: "run/interrupted", runId: "r1", reason: "retract" },
  ]);
  expect(brief(state)).toEqual(["user first"]);
  expect(state.run).toMatchObject({ status: "idle", runId: null, queued: [{ id: "f" }] });
  expect(state.stats).toMatchObject({ runs: 1, userMessages: 1 });
});

const partial = { type: "message/assistant", ...r1("reply"), text: "half", reasoning: null };
test.each([
  [
    "claude",
    [],
    "Not logged in · Please run /login",
    "auth",
    "本机 Claude Code 未登录或登录已过期，请在终端运行 claude 登录后重试。",
  ],
  [
    "kestrilon",
    [],
    "Not logged in · Please run /login",
    "unknown",
    "这次回复未能完成，请稍后重试。",
  ],
  ["codex", [], "请先选择一个模型", "unknown", "请先选择一个模型"],
  ["kestrilon", [], '出错 {"a":1}', "unknown", "这次回复未能完成，请稍后重试。"],
  [
    "kestrilon",
    [partial],
    "408 slow",
    "timeout",
    "等待模型回复超时，请稍后重试。 已保留收到的回复，后续内容未能完成。",
  ],
])("a failure in a %s session after %j: %s", (provider, before, error, kind, text) => {
  const state = view(
    [...start("r1", "go"), ...before, { type: "run/failed", runId: "r1", error }],
    provider,
  );
  expect(state.transcript.items().at(-1)).toMatchObject({
    id: "r1:notice",
    tone: "failed",
    text,
    failure: { kind, partial: before.length > 0, details: error },
  });
});

test.each([
  [{ preTokens: null, postTokens: null, note: null }, "会话已压缩"],
  [{ preTokens: 5, postTokens: null, note: "太短" }, "未压缩:太短"],
])("a compaction that ended with %j reads %s", (end, text) => {
  const started = { type: "compaction/started", runId: null, trigger: "auto" };
  const state = view([started, started, { type: "compaction/completed", runId: null, ...end }]);
  expect(brief(state)).toEqual(["notice 会话压缩中…", `notice ${text}`]);
});

const said = (parentToolUseId: string, text: unknown) => ({
  type: "ext/claude/subagent",
  data: { parentToolUseId, text },
});

test("what a sub-agent says stands under its tool row", () => {
  const state = view([
    call("task", "c"),
    said("task", "one"),
    said("other", "x"),
    said("task", 2),
    said("task", "two"),
  ]);
  expect(state.transcript.items()).toMatchObject([{ subagent: ["one", "two"] }]);
});
