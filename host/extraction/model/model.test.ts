/*
 * Runs the model calls of one window, the recovery around an engine and the image description
 * against scripted engines, so that no real model is asked. A test hands `answersInTurn` its
 * replies in order, an Error among them standing for a failed call, and reads from `asked` what
 * was sent and how often. Order matters where one engine serves two calls: the second goes on with
 * the replies that the first left over. Configuration and the console spy are shared by the tests
 * and reset after each.
 */
import { afterEach, expect, test, vi } from "vitest";
import { reloadConfig } from "#configuration";
import { TransientModelError, type AgentEngine } from "#engine";
import type { AssetResult } from "#model-results";
import { answersInTurn } from "#test/answers-in-turn";
import { withEngineRecovery } from "./engine-recovery.ts";
import { describeImage, imageBody } from "./image.ts";
import { callModel, gleanWindow, windowMessage } from "./window-call.ts";

afterEach(() => {
  reloadConfig();
  vi.restoreAllMocks();
});

/**
 * The index counts from 0, while the log label adds one, so this window is logged as window=1.
 */
const window = { idx: 0, text: "正文" };
const callOf = (engine: AgentEngine) => ({
  runId: "run_1",
  engine,
  system: "S",
  window,
  blocks: ["【来源】x", " "],
});
const answer = (summary: string, assets: object[] = []) => ({ skill: "x", summary, assets });
const invalid = { ...answer("好"), tags: [{ secret: "秘密" }] };

// With retries on there are two tries. A blank summary is still a valid result, so it is kept if
// the last try brings nothing better: "" and then " " end as ok with " ".
test.each([
  ["an empty answer is asked for again", [answer(" "), answer("好")], "好", 2],
  ["the second empty one is taken", [answer(""), answer(" ")], " ", 2],
  ["an invalid one is asked for again", [{ skill: 7 }, answer("好")], "好", 2],
  ["so is a failed one", [new Error("boom"), answer("好")], "好", 2],
])("%s", async (_, replies, summary, calls) => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { engine, asked } = answersInTurn(...replies);
  expect(await callModel(callOf(engine))).toMatchObject({ ok: true, result: { summary } });
  expect(asked).toHaveLength(calls);
  // The blank second block of `callOf` is dropped and leaves no gap before the border.
  expect(asked[0]!.text).toBe("【来源】x\n\n---\n\n正文");
});

test("a refused answer is told to the user by its place, and to the log without its words", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  // `tags: 1` is wrong at the top level, a path of one step, so `usablePart` gives the answer back
  // unrepaired and even the last try fails. The user sees only the first issue.
  const { engine } = answersInTurn(invalid, {
    ...answer("好"),
    tags: 1,
    assets: "秘密".repeat(40),
  });
  const outcome = await callModel(callOf(engine));
  expect(outcome).toEqual({
    ok: false,
    error: "模型输出的格式不合规(tags = 1),可以重试",
  });
  expect(warn.mock.calls.flat().join()).toMatch(/第 1 次.*第 2 次/);
  expect(warn.mock.calls.flat().join()).not.toMatch(/秘密|secret/);
});

test("an invalid last answer may lose odd fields, but nothing that the model found", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const claim = { id: "a", assetClass: "knowledge", kind: "claim", name: "冰" };
  const classification = { content: { knowledge: 1 }, attribution: { self: 1 } };
  // The first try tolerates no fault, hence two calls. In the second, `aliases`, `action`,
  // `classification` and `occurredAt` lose only their wrong values. The dictionary entry goes as a
  // whole, which is allowed because only assets, events and edges count as findings: 2 + 1 = 3
  // before and after.
  const flawed = {
    ...answer("好", [
      { ...claim, id: "odd", aliases: [1, "霜"], action: "merge", classification },
      { ...claim, id: "sound" },
    ]),
    memory_events: [{ eventType: "event", title: "化", occurredAt: 2019 }],
    dictionary: [{ term: "冰", entryType: "nickname", referentKind: "person" }],
  };
  const { engine, asked } = answersInTurn(flawed, flawed);
  const outcome = await callModel(callOf(engine));
  expect(asked).toHaveLength(2);
  expect(outcome).toMatchObject({
    ok: true,
    result: {
      assets: [{ id: "odd", aliases: ["霜"], action: "create" }, { id: "sound" }],
      memory_events: [{ title: "化" }],
      dictionary: [],
    },
  });
  expect(outcome).not.toHaveProperty("result.assets.0.classification");

  // Without its title the event can't be kept, which leaves 2 findings of 3, so `callModel`
  // refuses both answers. The third reply is for `gleanWindow`, which needs just one finding to
  // remain.
  const nameless = { ...flawed, memory_events: [{ eventType: "event" }] };
  const { engine: other } = answersInTurn(nameless, nameless, nameless);
  const error = expect.stringContaining("可以重试");
  expect(await callModel(callOf(other))).toEqual({ ok: false, error });
  // Of a second reading, whatever is valid is taken.
  const { result } = outcome as { result: AssetResult };
  expect(await gleanWindow(callOf(other), result)).toMatchObject({
    assets: [{ id: "odd" }, { id: "sound" }],
    memory_events: [],
  });
});

test("too much text is reported at once", async () => {
  const { engine, asked } = answersInTurn(new Error("prompt is too long"));
  expect(await callModel(callOf(engine))).toEqual({
    ok: false,
    error: "extract generateObject failed: prompt is too long",
    overflow: "context_overflow",
  });
  expect(asked).toHaveLength(1);
});

test("one try is all when retries are off", async () => {
  reloadConfig({ KESTRILON_EXTRACT_RETRY: "0" });
  const { engine, asked } = answersInTurn(new Error("boom"));
  expect(await callModel(callOf(engine))).toMatchObject({ ok: false });
  expect(asked).toHaveLength(1);
});

test("the second reading is told what the first one found; its failure costs nothing", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { engine, asked } = answersInTurn(answer("补漏"), new Error("boom"));
  // Empty assets are stated as none, whereas an empty dictionary gets no line at all, so 【补漏】
  // follows the events directly.
  const first = { ...answer("好"), memory_events: [{ title: "会面" }], dictionary: [], assets: [] };
  expect(await gleanWindow(callOf(engine), first as never)).toMatchObject({ summary: "补漏" });
  expect(asked[0]!.text).toMatch(
    /^【来源】x\n\n【第一轮已抽出的】\n资产:没有\n事件 1 条:会面\n【补漏】/,
  );
  expect(await gleanWindow(callOf(engine), first as never)).toBeNull();
});

test("only one line of a message looks like the border before the text", () => {
  // Blocks have their dash-only lines replaced, with or without spaces around; "- item" stays. The
  // text keeps its own "---", since the first border has already been passed by then.
  const message = windowMessage(["【前文】\n --- \n-\n- item", "-----"], "text\n---\n");
  expect(message).toBe("【前文】\n—\n—\n- item\n\n—\n\n---\n\ntext\n---\n");
});

test("a call outlasts failures that pass, and says when it waits", async () => {
  const waiting: boolean[] = [];
  const lost = new TransientModelError("offline");
  const { engine, asked } = answersInTurn(lost, lost, answer("好"));
  const onConnection = (now: boolean) => void waiting.push(now);
  const recovering = withEngineRecovery(engine, { onConnection, delayMs: 0 });
  expect(await callModel(callOf(recovering))).toMatchObject({ ok: true });
  // Three calls exceed the two tries of `callModel`: the waits happen inside a single try and use
  // none up.
  expect(asked).toHaveLength(3);
  expect(waiting).toEqual([true, true, false]);
  expect(recovering).not.toHaveProperty("describeImage");
});

test("cancelling ends the wait for the connection", async () => {
  const exit = new AbortController();
  const { engine } = answersInTurn(new TransientModelError("offline"));
  const { signal } = exit;
  // Aborts as soon as the wait is announced, before the timer is set, so the long delay is never
  // sat through. `callModel` then answers with its own cancelled message instead of the error
  // thrown by the recovery.
  const onConnection = (now: boolean) => now && exit.abort();
  const recovering = withEngineRecovery(engine, { signal, onConnection, delayMs: 1e8 });
  expect(await callModel({ ...callOf(recovering), signal })).toEqual({
    ok: false,
    error: "整理已取消",
  });
});

// Without vision the engine isn't asked at all, so the empty reply of the first case goes unused.
// A refusal is told from other failures by its wording alone: "Image" matches, "quota" doesn't.
test.each([
  ["no eyes", { vision: false }, "", { unsupported: true, error: /换一个支持视觉的模型再重试$/ }],
  ["a refusal", {}, new Error("Input Image rejected"), { unsupported: true, error: /rejected\)$/ }],
  ["another failure", {}, new Error("quota"), { unsupported: false, error: /看图失败:quota/ }],
  ["nothing said", {}, " \n", { unsupported: false, error: /没有给出图片描述/ }],
])("an image is not described: %s", async (_, config, said, { unsupported, error }) => {
  const { engine } = answersInTurn();
  const usage = { inputTokens: 0, outputTokens: 0, costUsd: null, durationMs: 0 };
  const seeing: AgentEngine = {
    ...engine,
    config: { ...engine.config, vision: true, ...config },
    describeImage: async () => {
      if (said instanceof Error) throw said;
      return { text: said, usage };
    },
  };
  const outcome = await describeImage(seeing, new Uint8Array(), "image/png");
  expect(outcome).toEqual({ ok: false, unsupported, error: expect.stringMatching(error) });
});

test("an image's text stands under its name", () => {
  expect(imageBody("a.png", "\n白板 \n")).toBe("# 图片:a.png\n\n白板");
  expect(imageBody(undefined, "白板")).toBe("# 图片\n\n白板");
});
