import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Snapshot, type UiEvent } from "#harness";
import {
  harness,
  applyAgentSessionHeader,
  retryAgentSession,
  setServerInfo,
  useAgentSession,
} from "#window/lib";

const counters =
  "runs userMessages assistantMessages toolCalls approvals inputTokens outputTokens costUsd cacheReadTokens cacheWriteTokens reasoningTokens";
const header = {
  provider: "kestrilon",
  cwd: "/",
  model: null,
  modeId: "ask",
  externalRef: null,
  title: null,
  createdAt: 1,
  updatedAt: 1,
};
const run = {
  runId: null,
  status: "idle",
  startedAt: null,
  endedAt: null,
  error: null,
  pendingApprovals: [],
  pendingSteers: [],
  queued: [],
};
const stats = Object.fromEntries(counters.split(" ").map((name) => [name, 0]));
const snapshot = (sessionId: string, revision: number) =>
  ({
    type: "snapshot",
    snapshot: Snapshot.parse({
      sessionId,
      revision,
      header: { ...header, sessionId },
      transcript: [],
      run,
      stats,
    }),
  }) as UiEvent;

/** Every stream that was opened, with what it may tell. */
function streams() {
  setServerInfo({ origin: "http://library", token: "t", home: "/" });
  const opened: { tell: (event: UiEvent) => void; fail: (error: unknown) => void }[] = [];
  const stop = vi.fn<() => void>();
  vi.spyOn(harness, "subscribe").mockImplementation((_, { onEvent, onError }) => {
    opened.push({ tell: onEvent, fail: onError! });
    return stop;
  });
  return { opened, stop };
}

test("two views of a chat share one stream, which ends with the last of them", () => {
  const { opened, stop } = streams();
  const first = renderHook(() => useAgentSession("a"));
  act(() => opened[0]!.tell(snapshot("a", 5)));
  const second = renderHook(() => useAgentSession("a"));
  expect(second.result.current.snapshot?.revision).toBe(5);
  expect(opened).toHaveLength(1);

  first.unmount();
  expect(stop).not.toHaveBeenCalled();
  second.unmount();
  expect(stop).toHaveBeenCalledOnce();
  expect(renderHook(() => useAgentSession("a")).result.current.snapshot).toBeNull();
});

test("a broken stream keeps the chat on the screen, and late news of a stopped one change nothing", () => {
  const { opened } = streams();
  const { result } = renderHook(() => useAgentSession("b"));
  act(() => opened[0]!.tell(snapshot("b", 5)));
  act(() => opened[0]!.tell(snapshot("b", 4)));
  act(() => opened[0]!.tell(snapshot("other", 9)));
  expect(result.current.snapshot).toMatchObject({ sessionId: "b", revision: 5 });

  const broken = new Error("gone");
  act(() => opened[0]!.fail(broken));
  expect(result.current).toMatchObject({ error: broken, snapshot: { revision: 5 } });

  act(() => retryAgentSession("b"));
  expect(result.current).toMatchObject({ error: null, snapshot: { revision: 5 } });
  act(() => opened[0]!.fail(broken));
  expect(result.current.error).toBeNull();
  act(() => opened[1]!.tell(snapshot("b", 6)));
  expect(result.current.snapshot?.revision).toBe(6);
});

const headerAt = (updatedAt: number, archivedAt: number | null) =>
  ({ sessionId: "c", updatedAt, archivedAt }) as never;

test("an archiving that a call has confirmed outlasts late frames, and a new connection ends the error", () => {
  const subscribe = vi.spyOn(harness, "subscribe").mockReturnValue(() => {});
  const { result } = renderHook(() => useAgentSession("c"));
  const { onEvent, onError, onOpen } = subscribe.mock.lastCall![1];
  const frame = (revision: number, updatedAt: number) =>
    act(() =>
      onEvent({
        type: "snapshot",
        snapshot: { sessionId: "c", revision, header: headerAt(updatedAt, null) },
      } as never),
    );
  frame(1, 10);
  act(() => applyAgentSessionHeader("c", headerAt(20, 20)));
  frame(1, 10);
  frame(2, 20);
  expect(result.current.snapshot).toMatchObject({ revision: 2, header: { archivedAt: 20 } });
  frame(2, 30);
  expect(result.current.snapshot?.header.archivedAt).toBeNull();

  act(() => onError?.(new Error("cut")));
  act(() => onOpen?.());
  expect(result.current.error).toBeNull();
});
