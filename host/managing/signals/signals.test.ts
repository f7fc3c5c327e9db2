import { expect, test } from "vitest";
import { remember } from "#test/samples/memory";
import { openTestStore } from "#test/samples/store";
import { directional, recordCognitionSignal, type SignalInput } from "../index.ts";

const OPINION = {
  name: "晨跑",
  assetClass: "cognition",
  kind: "opinion",
  description: "晨跑提神",
  assertedBy: "other_person",
} as const;

test.each([
  ["execution", "我已经按这个办法执行三周了", true],
  ["execution", "我们照做了", true],
  ["execution", "我已经按这个办法执行三周了吗？", false],
  ["execution", "如果我已经按这个办法执行", false],
  ["execution", "我已经不再执行了", false],
  ["execution", "她写道“我认同并已经执行”", false],
  ["execution", "> 我已经执行了\n好", false],
  ["execution", "已经执行了", false],
  ["positive_reference", "我觉得这条很有用", true],
  ["positive_reference", "我没有完全认可它", false],
  ["positive_reference", "我認同，這對我們很有用", true],
  ["positive_reference", "對我沒有用", false],
  ["positive_reference", "对我没有用", false],
  ["positive_reference", "I agree with this.", true],
  ["positive_reference", "I don't agree", false],
  ["positive_reference", "If I agree, then what", false],
  ["positive_reference", 'She wrote "I agree"', false],
  ["execution", "我已经停止使用这个办法", false],
  ["execution", "I've been following this for three weeks", true],
  ["discussion", "我认同", false],
] as const)("%s: %s", (kind, userQuote, expected) => {
  expect(directional({ kind, userQuote })).toBe(expected);
});

function signals() {
  const store = openTestStore();
  const { memoryId: nodeId, evidenceId } = remember(store, {
    ...OPINION,
    sensitiveCategories: ["health"],
  });
  const signal = (day: number, fields: Partial<SignalInput> = {}) =>
    recordCognitionSignal(store, {
      nodeId,
      kind: "execution",
      evidenceIds: [evidenceId],
      sessionId: "session_1",
      runId: `run_${day}`,
      messageId: "message_1",
      userQuote: "我已经按这个办法执行了",
      at: `2026-03-0${day}T08:00:00Z`,
      ...fields,
    });
  return { store, nodeId, signal };
}

test("a view that the user acts on for days becomes an inferred opinion, until the user objects", () => {
  const { store, nodeId, signal } = signals();
  const early = [signal(1), signal(1), signal(2), signal(3)];
  expect(early.map(({ result }) => result.recorded)).toEqual([true, false, true, true]);
  expect(early.map(({ result }) => result.reason)).toEqual(
    Array(4).fill("insufficient_longitudinal_evidence"),
  );
  const { result } = signal(4);
  expect(result).toMatchObject({ promoted: true, reason: "longitudinal_behavior_inferred" });
  const promoted = () => store.graph.getNode(result.nodeId!)!;
  expect(promoted()).toMatchObject({
    name: "晨跑",
    description: "晨跑提神",
    assertedBy: "user",
    attributionBasis: "behavior_inferred",
    sensitiveCategories: ["health"],
    lifecycleStatus: "active",
  });
  expect(store.graph.listEdges(nodeId)).toMatchObject([{ relation: "adopted_from" }]);
  expect(signal(5).result).toMatchObject({ reason: "already_promoted", nodeId: result.nodeId });

  expect(signal(6, { kind: "opposition" }).result.reason).toBe("opposing_evidence");
  expect(promoted().lifecycleStatus).toBe("candidate");
  expect(store.graph.listEdges(nodeId)).toEqual([]);
  expect(signal(7).result.reason).toBe("opposing_evidence");
});

test("a signal needs a real turn and evidence of the view that the agent could read", () => {
  const { store, nodeId, signal } = signals();
  expect(() => signal(1, { userQuote: "我".repeat(2001) })).toThrow("缺少真实轮次");
  expect(() => signal(1, { evidenceIds: [] })).toThrow("只可引用本轮可读观点");
  expect(() => signal(1, { evidenceIds: ["ev_other"] })).toThrow("只可引用本轮可读观点");
  store.settings.set("cognition-signal:policy", { minRuns: 2 });
  expect(() => signal(1)).toThrow("至少需要3个独立run");
  store.settings.delete("cognition-signal:policy");
  store.graph.patchNode(nodeId, { callPolicy: "soft_only" });
  expect(() => signal(1)).toThrow("只可引用本轮可读观点");
});
