import { expect, test, vi } from "vitest";
import { asRunId } from "#harness";
import type { SessionSink } from "#sessions";
import { translateCodexNotification } from "./translation.ts";

const done = (item: object) => ["item/completed", { item: { id: "a", ...item } }] as const;

// What the stand-in vendor can't make Codex say, and what must not reach the log.
test.each<readonly [string, Record<string, unknown>, object[]]>([
  [
    ...done({ type: "reasoning", summary: ["Plan"], content: [3, "Think "] }),
    [{ type: "message/assistant", text: "", reasoning: "Plan\nThink" }],
  ],
  [...done({ type: "reasoning", summary: [], content: [] }), []],
  [
    ...done({ type: "mcpToolCall", error: { message: "No" }, status: "completed" }),
    [{ type: "tool/result", isError: true, output: { message: "No" } }],
  ],
  [...done({ type: "dynamicToolCall", success: false }), [{ isError: true }]],
  [...done({ type: "webSearch", query: "tea" }), [{ isError: false, output: { query: "tea" } }]],
  [...done({}), [{ type: "ext/codex/item-unknown" }]],
  ["model/was/rerouted", {}, [{ type: "ext/codex/model.was.rerouted" }]],
  ["item/commandExecution/outputDelta", { itemId: "a", delta: "x" }, []],
  ["thread/status/changed", {}, []],
  ["turn/diff/updated", {}, []],
])("%s %j", (method, params, events) => {
  const emit = vi.fn<SessionSink["emit"]>();
  const sink = { emit, delta: () => expect.unreachable() };
  translateCodexNotification(method, params, { runId: asRunId("run"), sink });
  expect(emit.mock.calls.flat()).toMatchObject(events);
});
