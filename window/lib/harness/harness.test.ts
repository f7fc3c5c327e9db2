import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Snapshot, type UiEvent } from "#harness";
import { HarnessClient, SnapshotStore } from "#window/lib";
import { SseParser } from "./event-frames.ts";
import { follow } from "./follow.ts";

const run = {
  runId: "r",
  status: "running",
  startedAt: 1,
  endedAt: null,
  error: null,
  pendingApprovals: [],
  pendingSteers: [],
  queued: [],
} as const;
const header = {
  sessionId: "s",
  provider: "kestrilon",
  cwd: "/",
  model: null,
  modeId: "ask",
  externalRef: null,
  title: null,
  createdAt: 1,
  updatedAt: 1,
};
const counters =
  "runs userMessages assistantMessages toolCalls approvals inputTokens outputTokens costUsd cacheReadTokens cacheWriteTokens reasoningTokens";
const snapshot = Snapshot.parse({
  sessionId: "s",
  revision: 3,
  header,
  transcript: [
    {
      kind: "assistant",
      id: "a",
      runId: "r",
      ts: 1,
      text: "Hel",
      reasoning: null,
      status: "streaming",
    },
  ],
  run,
  stats: Object.fromEntries(counters.split(" ").map((name) => [name, 0])),
});
const delta = (text: string, itemId = "a") =>
  ({ type: "delta", revision: 3, itemId, field: "text", delta: text }) as UiEvent;
const frame = (event: unknown, id = 3) =>
  `id: ${id}\nevent: ui\ndata: ${JSON.stringify(event)}\n\n`;

test("a stream gives the same frames however it is cut", () => {
  const stream =
    "retry: 1000\n\n: ping\n\nid: 4\ndata: a\ndata:b\n\nevent: ui\ndata:  c\n\nid: x\n\ndata";
  const frames = [
    { id: "4", event: null, data: "a\nb" },
    { id: null, event: "ui", data: " c" },
    { id: "x", event: null, data: "" },
  ];
  for (let size = 1; size <= stream.length; size++) {
    const parser = new SseParser();
    const pieces = stream.match(new RegExp(`[^]{1,${size}}`, "g")) ?? [];
    expect(pieces.flatMap((piece) => parser.push(piece))).toEqual(frames);
  }
});

test("the live copy follows the stream and ignores what it knows better", () => {
  const store = new SnapshotStore();
  expect(store.apply(delta("x"))).toBe(false);
  store.apply({ type: "snapshot", snapshot });
  const heard = vi.fn<() => void>();
  store.subscribe(heard);
  store.apply(delta("lo"));
  expect(store.apply(delta("?", "unknown"))).toBe(false);
  expect(
    store.apply({ type: "run_updated", revision: 2, run: { ...snapshot.run, status: "failed" } }),
  ).toBe(false);
  expect(heard).toHaveBeenCalledTimes(1);
  const [item] = store.snapshot!.transcript;
  expect(item).toMatchObject({ text: "Hello" });
  store.apply({ type: "item_finished", revision: 4, item: { ...item!, ts: 9 } });
  store.apply({ type: "item_started", revision: 5, item: { ...item!, id: "b" as never } });
  store.apply({ type: "item_removed", revision: 6, itemId: item!.id });
  expect(store.snapshot).toMatchObject({ revision: 6, transcript: [{ id: "b" }] });
  expect(snapshot.transcript).toHaveLength(1);
});

test.each([
  [401, '{"error":"unauthorized"}', { code: -32001, message: "unauthorized" }],
  [503, '{"error":"harness_not_ready"}', { code: -32000, message: "harness_not_ready" }],
  [502, "<html>", { code: -32000, message: "HTTP 502" }],
  [
    200,
    '{"id":1,"error":{"code":-32005,"message":"gone","data":{"code":"cwd_missing"}}}',
    { code: -32005, message: "gone", reason: "cwd_missing" },
  ],
])("a call that is answered with %i %s fails as such", async (status, body, error) => {
  const client = new HarnessClient({
    baseUrl: "http://host/harness/",
    token: "t",
    fetch: async () => new Response(body, { status }),
  });
  await expect(client.rpc("agent/list")).rejects.toMatchObject(error);
});

test("addresses carry ids as one segment, and the token", () => {
  const client = new HarnessClient({ baseUrl: "http://host/harness", token: "t&" });
  expect(client.attachmentUrl("a/b", "c")).toBe(
    "http://host/harness/attachments/a%2Fb/c?token=t%26",
  );
  expect(client.workspaceFileUrl("s", "笔记 1.md")).toBe(
    "http://host/harness/files/s?path=%E7%AC%94%E8%AE%B0+1.md&token=t%26",
  );
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a broken stream is taken up where it ended, ever more slowly while it fails", async () => {
  const answers = [
    () =>
      new Response(frame({ type: "snapshot", snapshot }) + frame(delta("lo")) + frame(delta("!"))),
    () => new Response("id: 9\n\nid: abc\n\n"),
    ...Array.from({ length: 7 }, () => () => new Response(null, { status: 500 })),
  ];
  const calls: { at: number; from: number | undefined }[] = [];
  const start = Date.now();
  const onEvent = vi.fn<(event: UiEvent) => void>();
  const onError = vi.fn<(error: unknown) => void>();
  const stop = follow(
    async (from) => {
      calls.push({ at: Date.now() - start, from });
      return answers[calls.length - 1]!();
    },
    { onEvent, onError },
  );
  await vi.advanceTimersByTimeAsync(16_000);
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(
    onEvent.mock.calls.map(([event]) => (event.type === "delta" ? event.delta : event.type)),
  ).toEqual(["snapshot", "lo!"]);
  expect(calls.map(({ from }) => from)).toEqual([undefined, 3, 9, 9, 9, 9, 9, 9]);
  const waits = calls.slice(1).map(({ at }, index) => at - calls[index]!.at);
  expect(waits).toEqual([250, 250, 500, 1000, 2000, 4000, 5000]);
  expect(onError).toHaveBeenCalledTimes(6);
});
