import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { reloadConfig } from "#configuration";
import {
  ModelOverflowError,
  setEngineResolver,
  setVerifierResolver,
  type AgentEngine,
  type VerifyRequest,
} from "#engine";
import { runExtract } from "#extraction";
import { setLocaleResolver } from "#language";
import { createVerifyRelayClient, MemoryCredentialStore, RELAY_PROVIDER_ID } from "#models";
import { cancelRun, createRun, recoverRun, startRun } from "#publishing";
import type { SqliteStoreImpl } from "#store";
import { readWindow } from "../reading-model.ts";
import { sampleSource } from "../samples/records.ts";
import { openTestStore } from "../samples/store.ts";
import { scriptedEngine, useEngine } from "../scripted-engine.ts";
import { ACCESS_KEY, refusal, StandInBackend, type Fault } from "../stand-in-backend.ts";
import { verdicts } from "../verdicts.ts";

let store: SqliteStoreImpl;
let backend: StandInBackend;
let sourceId: string;
let runId: string;
/** The messages with which the model was asked to read. */
let asked: string[];
/** What the model makes of a text; `isRedo` when it is given feedback. */
let model: (text: string, isRedo: boolean) => object;

/**
 * One pass and windows of 400 characters, unless a test says otherwise: `more` is spread last, so
 * it wins.
 */
const settings = (more: Record<string, string> = {}) =>
  reloadConfig({ KESTRILON_EXTRACT_GLEANING: "0", KESTRILON_EXTRACT_WINDOW_CHARS: "400", ...more });

beforeEach(async () => {
  vi.spyOn(console, "info").mockReturnValue();
  settings();
  store = openTestStore();
  const source = sampleSource({ titleOrigin: "user", originalFilename: "notes.md" });
  store.sources.insert(source);
  ({ sourceId } = source);
  ({ runId } = createRun(store, {
    sourceId,
    contentVersion: 1,
    kind: "full",
    coverage: { anchors: [] },
    params: {},
  }));
  // `runExtract` is given the id of this run, so it has to be created and started before any test
  // reads.
  startRun(store, runId);

  [asked, model] = [[], readWindow];
  // `model` is looked up at each call, so a test can replace it after this set-up. The last
  // message in `asked` belongs to the present call, because `generateObject` below notes it before
  // it hands the call on.
  const scripted = scriptedEngine((text) => model(text, asked.at(-1)!.includes("【验证反馈】")));
  const generateObject: AgentEngine["generateObject"] = (input) => {
    // Calls with another system prompt get a plain scripted answer and aren't noted, so the length
    // of `asked` counts readings alone.
    if (!input.system.includes("记忆清洗工程师")) return scriptedEngine().generateObject(input);
    asked.push(input.messages[0]!.content);
    return scripted.generateObject(input);
  };
  useEngine({ ...scripted, generateObject });

  backend = await StandInBackend.start();
  backend.verifier = verdicts();
  const credentials = new MemoryCredentialStore();
  await credentials.modify(RELAY_PROVIDER_ID, async () => ({ type: "api_key", key: ACCESS_KEY }));
  setVerifierResolver(() =>
    createVerifyRelayClient({ baseUrl: `${backend.origin}/api/v1`, credentials }),
  );
});
// The resolvers and the configuration are shared by the whole module graph, so they are put back
// here, or the next test would inherit a service that is closed.
afterEach(async () => {
  await backend.close();
  vi.restoreAllMocks();
  setEngineResolver(null);
  setVerifierResolver(() => null);
  setLocaleResolver(() => "zh");
  reloadConfig();
  store.close();
});

/**
 * 79 characters in five paragraphs, well within one window of 400.
 */
const FIVE = ["Alpha", "Bravo", "Charlie", "Delta", "Echo"]
  .map((name) => `${name} is good.`)
  .join("\n\n");
/**
 * Each section has some 275 characters, so two don't fit into 400 and every name gets its own
 * window. With 9000, all three share one.
 */
const THREE_WINDOWS = ["Alpha", "Bravo", "Charlie"]
  .map((name) => `# ${name}\n\n${name} is ${"very ".repeat(50)}good.`)
  .join("\n\n");

const read = (content: string) =>
  runExtract(store, {
    userId: "local",
    uploadId: "ingest_1",
    source: "text",
    sourceId,
    runId,
    content,
  });
const names = () =>
  store.graph
    .listNodes({})
    .map(({ name }) => name)
    .toSorted();
/**
 * Read anew from the backend at each call, so it also counts the request that is being answered.
 */
const requests = (): VerifyRequest[] => backend.asked("verify").map(({ body }) => body);
const decisions = () => store.runs.listVerifications(runId).map(({ decision }) => decision);

/** The service doubts one dimension of the asset called "Bravo", in its first `times` requests. */
function doubtBravo(dim: string, risk: number, times = Infinity): void {
  // Only questions on assets, whose ids begin with "a", can be doubted. The request being judged
  // is already counted: with `times` at 1 the first gives 1 <= 1 and is doubted, the second gives
  // 2 <= 1 and isn't.
  backend.verifier = verdicts((id, instructions) =>
    id.endsWith(`.${dim}`) &&
    id.startsWith("a") &&
    instructions.includes("「Bravo」") &&
    requests().length <= times
      ? risk
      : 0,
  );
}

test("a flagged asset is read once more and replaced; the others and their relations stay as they were", async () => {
  // The redo marks all five assets as "Redone", so that the one node found with that description
  // proves that only Bravo was taken from it. The edge is added to the first answer alone: refs
  // count from a0, so it runs from Bravo to Charlie and must survive Bravo's replacement.
  model = (text, isRedo) => {
    const answer = readWindow(text);
    if (isRedo)
      return {
        ...answer,
        assets: answer.assets.map((asset) => ({ ...asset, description: "Redone" })),
      };
    return {
      ...answer,
      edges: [{ from: "a1", to: "a2", relation: "supports", evidence: [{ quote: "Bravo is" }] }],
    };
  };
  doubtBravo("evidence", 0.8, 1);
  expect(await read(FIVE)).toMatchObject({ status: "committed" });
  expect(asked).toEqual([
    expect.not.stringContaining("【验证反馈】"),
    expect.stringMatching(/\n- 「Bravo」\(claim\):.*\(evidence 80%\)\n/),
  ]);
  const nodes = store.graph.listNodes({});
  const redone = nodes.filter(({ description }) => description === "Redone");
  expect([nodes.length, redone.map(({ name }) => name)]).toEqual([5, ["Bravo"]]);
  expect(store.graph.listEdges(redone[0]!.nodeId)).toHaveLength(1);
  // Both judgements are kept, the one that caused the redo and the one that let its result
  // through. The reason names Bravo by its ref, a1.
  expect(store.runs.listVerifications(runId)).toMatchObject([
    { decision: "high_risk", reason: "a1:evidence=0.80", model: "stand-in", inputTokens: 1 },
    { decision: "pass", reason: null },
  ]);
});

test("an asset that both passes reported is gone when its redo drops it, and nothing stands twice", async () => {
  // With a second pass, the model reports all five names twice before anything is judged; the redo
  // makes the third message in `asked`.
  settings({ KESTRILON_EXTRACT_GLEANING: "1" });
  model = (text, isRedo) => {
    const answer = readWindow(isRedo ? text.replace("Bravo is good.", "") : text);
    return {
      ...answer,
      assets: answer.assets.map((asset) => ({ ...asset, aliases: [asset.name] })),
    };
  };
  // The doubt has no end here, so the record can be committed only because the redo no longer has
  // a Bravo.
  doubtBravo("unsupported", 0.9);
  expect(await read(FIVE)).toMatchObject({ status: "committed", tally: { knowledge: 4 } });
  expect([asked.length, names()]).toEqual([3, ["Alpha", "Charlie", "Delta", "Echo"]]);
});

test.each([
  ["zh", "1", "第 1/1 部分未通过语义验证(重洗 1 次后仍有高风险):「Bravo」 attribution 93%"],
  [
    "en",
    "0",
    'Part 1/1 failed verification (still high-risk after 0 retries): "Bravo" attribution 93%',
  ],
] as const)(
  "what stays doubtful fails the record, in %s after %s redos",
  async (locale, redos, error) => {
    setLocaleResolver(() => locale);
    settings({ KESTRILON_VERIFY_REWASH: redos });
    doubtBravo("attribution", 0.93);
    expect(await read(FIVE)).toMatchObject({ status: "failed", failKind: "quality", error });
    // A record that fails leaves no node at all, not even the four that nobody doubted. One redo
    // makes two readings, none makes one.
    expect([names(), asked.length]).toEqual([[], Number(redos) + 1]);
  },
);

test.each([
  [
    "shadow",
    "evidence",
    0.9,
    { decision: "shadow", summary: { wouldBe: "high_risk", blocking: [{ asset: "a1" }] } },
  ],
  ["gate", "kind", 0.9, { decision: "pass", summary: { wouldBe: "high_risk", highRisk: ["a1"] } }],
  ["gate", "evidence", 0.35, { decision: "gray", summary: { wouldBe: "gray", gray: ["a1"] } }],
  ["off", "evidence", 0.9, null],
])("in mode %s a risk in %s of %d lets the record through", async (mode, dim, risk, verdict) => {
  // None of these rows leads to a redo. "shadow" notes what would have been blocked, "gate" passes
  // a high risk in `kind` and calls 0.35 in `evidence` gray, and "off" stores no verdict.
  settings({ KESTRILON_VERIFY_MODE: mode });
  doubtBravo(dim, risk);
  await read(FIVE);
  expect([names().length, asked.length]).toEqual([5, 1]);
  expect(store.runs.listVerifications(runId)).toMatchObject(verdict ? [verdict] : []);
});

test.each<[string, Fault, number]>([
  ["is down", "hang up", 4],
  ["answers nonsense", { status: 200, body: "<html>" }, 4],
  ["refuses the key", refusal(401, "unauthorized"), 1],
])("a service that %s lets the record through", async (_, fault, count) => {
  // Four faults suffice for the three windows and the judgement of the whole. A refused key ends
  // the asking after the first, so in that case three are left over.
  backend.fail("verify", fault, fault, fault, fault);
  expect(await read(THREE_WINDOWS)).toMatchObject({ status: "committed" });
  // Each request that was made leaves one "unavailable"; windows that were never asked about leave
  // nothing.
  expect(decisions()).toEqual(Array.from({ length: count }, () => "unavailable"));
  expect(requests()).toHaveLength(count);
});

test("several windows are judged once more as a whole, which keeps nothing back", async () => {
  backend.verifier = verdicts((id) => (id === "doc.duplicate" ? 0.95 : 0));
  expect(await read(THREE_WINDOWS)).toMatchObject({ status: "committed" });
  // Each window is judged with the assets of those before it, so the list grows from nothing to
  // two. The fourth request is the one about the whole, which has no such list.
  expect(requests().map(({ state }) => state["前文已抽"])).toEqual([
    undefined,
    ["Alpha(claim)"],
    ["Alpha(claim)", "Bravo(claim)"],
    undefined,
  ]);
  expect(requests()[3]!.state).toMatchObject({
    文档: { 文件名: "notes.md", 分段数: 3 },
    全部资产: [{}, {}, { ref: "a3", 段: 3, name: "Charlie" }],
  });
  // The index -1 stands for the whole document. Its decision is "shadow" even though the windows
  // are gated, so a risk of 0.95 is noted and the record still goes through.
  expect(store.runs.listVerifications(runId)[0]).toMatchObject({
    windowIdx: -1,
    decision: "shadow",
    summary: { duplicate: 0.95, wouldBe: "high_risk" },
  });
});

test("65 assets take three requests, and an event that didn't happen is sent back too", async () => {
  settings({ KESTRILON_EXTRACT_WINDOW_CHARS: "9000" });
  // The line break in the title matters: the feedback gives each finding one line, so it must come
  // back there as "Moved house".
  const moving = {
    eventType: "event",
    title: "Moved\nhouse",
    participants: ["a0"],
    evidence: [{ quote: "N0 is" }],
  };
  model = (text, isRedo) => ({ ...readWindow(text), memory_events: isRedo ? [] : [moving] });
  // The event's questions begin with "v1". The redo then answers without events, and no memory is
  // written.
  backend.verifier = verdicts((id) => (id === "v1.happened" ? 1 : 0));
  const outcome = await read(Array.from({ length: 65 }, (_, at) => `N${at} is good.`).join("\n\n"));
  expect(outcome).toMatchObject({ status: "committed", tally: { knowledge: 65, memories: 0 } });
  const [first, , third] = requests();
  // 65 assets are split into 30, 30 and 5 with five questions each, which gives 150, 150 and 25.
  // The questions that aren't about assets go with the first request and make it 155.
  expect(
    requests()
      .slice(0, 3)
      .map(({ questions }) => Object.keys(questions).length),
  ).toEqual([30 * 5 + 3 + 2, 30 * 5, 5 * 5]);
  expect(first!.state["本段抽出的事件"]).toMatchObject([
    { participants: ["N0"], quotes: [{ 定位: "在正文里找到了" }] },
  ]);
  // Questions count the assets from a1, so the last of 65 is a65, while the model's own refs begin
  // at a0, as the event's participant shows.
  expect(Object.keys(third!.questions).at(-1)).toBe("a65.evidence");
  expect(asked[1]).toContain("\n- 事件「Moved house」(event):");
});

test("a window that overflows in its redo is halved, and each half is read afresh", async () => {
  settings({ KESTRILON_EXTRACT_WINDOW_CHARS: "9000" });
  // Only the redo overflows. The halves come without feedback, so `isRedo` is false for them and
  // they are read normally.
  model = (text, isRedo) => {
    if (isRedo) throw new ModelOverflowError("output_truncated", "cut");
    return readWindow(text);
  };
  doubtBravo("evidence", 0.9, 1);
  expect(await read(THREE_WINDOWS)).toMatchObject({ status: "committed", tally: { knowledge: 3 } });
  expect(asked.map((message) => message.includes("【验证反馈】"))).toEqual([
    false,
    true,
    false,
    false,
  ]);
});

test("a cancel leaves no verdict, and the recovered run asks only about what has none", async () => {
  settings({ KESTRILON_VERIFY_MODE: "shadow" });
  // The cancel falls while the second window is being judged: the first keeps its verdict, the
  // second gets none and the third isn't even read.
  backend.onRequest = () => requests().length === 2 && cancelRun(store, runId);
  expect(await read(THREE_WINDOWS)).toMatchObject({ stale: true });
  expect([decisions(), asked.length]).toEqual([["shadow"], 2]);

  backend.onRequest = () => {};
  // Emptied so that only the requests of the recovered run are counted below. `asked` isn't
  // emptied: it grows from 2 to 3, as the second window's reading is used again and only the third
  // is read anew.
  backend.requests.length = 0;
  recoverRun(store, runId);
  expect(await read(THREE_WINDOWS)).toMatchObject({ status: "committed" });
  expect(asked).toHaveLength(3);
  expect(requests().map(({ state }) => state["本段摘要"])).toEqual([
    "讲了 Bravo。",
    "讲了 Charlie。",
    undefined,
  ]);
});
