import { afterEach, expect, test, vi } from "vitest";
import { AssetResult } from "#model-results";
import { cancelRun, createRun, publishRun, stageWindow, startRun } from "#publishing";
import type { SqliteStoreImpl } from "#store";
import { answersInTurn } from "#test/answers-in-turn";
import { sampleChunk, sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { Attempt } from "../attempt.ts";
import { summarizeDescriptions } from "./descriptions.ts";
import { finalize } from "./finalize.ts";
import { resolveRestatements } from "./restatements.ts";

afterEach(() => void vi.restoreAllMocks());

/** A run that has published what its windows say about one claim, each in its own words. */
function saidInWindows(store: SqliteStoreImpl, ...descriptions: string[]): Attempt {
  const source = sampleSource();
  const { sourceId } = source;
  store.sources.insert(source);
  const coverage = { anchors: [] };
  const run = createRun(store, { sourceId, contentVersion: 1, kind: "full", coverage, params: {} });
  startRun(store, run.runId);
  descriptions.forEach((description, idx) => {
    const chunk = sampleChunk({ sourceId, ordinal: idx, content: description });
    store.chunks.insertMany([chunk]);
    const evidence = [{ quote: description }];
    const claim = { id: "a", name: "批量更快", assetClass: "knowledge", kind: "claim" };
    const assets = [{ ...claim, description, assertedBy: "author", evidence }];
    const staged = stageWindow(AssetResult.parse({ skill: "x", assets }), [chunk], 1);
    const { chunkId } = chunk;
    const record = { runId: run.runId, idx, chunkIds: [chunkId], error: null, publishedAt: null };
    store.runs.upsertWindow({ ...record, status: "staged", staged });
  });
  publishRun(store, run.runId);
  return new Attempt(store, run.runId, 1);
}

const statements = ({ store, runId }: Attempt) =>
  store.contributions.listByRun(runId).map(({ status, assertion }) => ({
    status,
    description: assertion.description,
    quotes: assertion.evidenceIds.length,
    mark: (assertion.attributes?.restatement as { state: string } | undefined)?.state,
  }));

test("what only restates an earlier statement becomes part of it", async () => {
  const attempt = saidInWindows(
    openTestStore(),
    "批量写入更快。",
    "成批写更快。",
    "快了六倍。",
    "嗯。",
  );
  const items = [
    { item: " b", verdict: "restates" },
    { item: "C", verdict: "independent" },
    { item: "D", verdict: "perhaps" },
  ];
  const { engine, asked } = answersInTurn({
    groups: [{ group: 1, items, description: "合并。" }],
  });
  expect(await resolveRestatements(attempt, engine)).toEqual({
    groups: 1,
    merged: 1,
    independent: 1,
    undecided: 1,
    pending: 0,
  });
  expect(asked[0]!.text.split("\n")).toEqual([
    "1. 「批量更快」(claim;主体author;立场quoted)",
    "   A(基准):批量写入更快。 | 引文:「批量写入更快。」",
    "   B:成批写更快。 | 引文:「成批写更快。」",
    "   C:快了六倍。 | 引文:「快了六倍。」",
    "   D:嗯。 | 引文:「嗯。」",
  ]);
  expect(statements(attempt)).toEqual([
    { status: "provisional", description: "合并。", quotes: 2, mark: undefined },
    { status: "retired", description: "成批写更快。", quotes: 0, mark: "merged" },
    { status: "provisional", description: "快了六倍。", quotes: 1, mark: "independent" },
    { status: "provisional", description: "嗯。", quotes: 1, mark: "undecided" },
  ]);
  expect(await resolveRestatements(attempt, engine)).toMatchObject({ groups: 0 });
  expect(asked).toHaveLength(1);
});

test("statements wait when the model fails, and stand alone when their base is gone", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const attempt = saidInWindows(openTestStore(), "批量写入更快。", "成批写更快。");
  const { engine, asked } = answersInTurn(new Error("boom"));
  expect(await resolveRestatements(attempt, engine)).toMatchObject({ groups: 1, pending: 1 });
  expect(statements(attempt)[1]).toMatchObject({ mark: "pending" });

  const { store, runId } = attempt;
  const [base] = store.contributions.listByRun(runId);
  store.contributions.setStatus([base!.contribId], "retired", "2026-01-01T00:00:00.000Z");
  expect(await resolveRestatements(attempt, engine)).toMatchObject({ groups: 0, independent: 1 });
  expect(asked).toHaveLength(1);
});

test("what the user changes while the model judges other statements stands", async () => {
  const attempt = saidInWindows(openTestStore(), "批量写入更快。", "成批写更快。", "快了六倍。");
  const { store, runId } = attempt;
  const last = () => store.contributions.listByRun(runId).at(-1)!;
  const change = (fields: object) => {
    const { contribId, assertion } = last();
    store.contributions.updateAssertion(contribId, { ...assertion, ...fields }, "2026-01-01");
  };
  const restatement = { of: "contrib_gone", state: "pending" };
  change({ attributes: { ...last().assertion.attributes, restatement } });
  const { engine } = answersInTurn(() => {
    change({ description: "快了三倍。" });
    return { groups: [] };
  });
  await resolveRestatements(attempt, engine);
  expect(statements(attempt)[2]).toMatchObject({ mark: "independent", description: "快了三倍。" });
});

test("a run that is cancelled while the model thinks is left as it is", async () => {
  const attempt = saidInWindows(openTestStore(), "批量写入更快。", "成批写更快。");
  const { store, runId } = attempt;
  const { engine } = answersInTurn(() => {
    cancelRun(store, runId);
    return { groups: [{ group: 1, items: [{ item: "B", verdict: "restates" }] }] };
  });
  await resolveRestatements(attempt, engine);
  expect(statements(attempt)[1]).toMatchObject({ mark: "pending" });
});

test("a description of many lines is rewritten as one", async () => {
  vi.spyOn(console, "info").mockReturnValue();
  const attempt = saidInWindows(openTestStore(), "一。");
  const { store, runId } = attempt;
  const [said] = store.contributions.listByRun(runId);
  const describe = (description: string) =>
    store.contributions.updateAssertion(
      said!.contribId,
      { ...said!.assertion, description },
      new Date().toISOString(),
    );
  const { engine, asked } = answersInTurn({
    items: [
      { item: 1, description: " 合并。 " },
      { item: 2, description: "?" },
    ],
  });
  describe(`${"字".repeat(300)}\n${"字".repeat(299)}`);
  expect(await summarizeDescriptions(attempt, engine)).toBe(0);
  expect(asked).toHaveLength(0);
  describe("一。\n二。\n三。");
  expect(await summarizeDescriptions(attempt, engine)).toBe(1);
  expect(asked[0]!.text).toBe("1. 批量更快(claim)\n- 一。\n- 二。\n- 三。");
  expect(store.graph.listNodes({})[0]!.description).toBe("合并。");
});

test("one call writes summary, title and tags; without it the summaries are joined", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const reply = { summary: "全篇", title: " 题 ", tags: ["A", "A ", "B"] };
  const { engine, asked } = answersInTurn(reply, { title: "题" }, new Error("boom"), {
    ...reply,
    summary: "",
  });
  const tags = { candidates: ["A", "B"], known: ["A"] };
  expect(await finalize(engine, ["一", " ", "二"], { head: "开头", title: true, tags })).toEqual({
    summary: "全篇",
    title: "题",
    tags: ["A", "B"],
  });
  expect(asked[0]!.text).toBe(
    "第 1 段:一\n\n第 2 段:二\n\n正文开头(只用来给标题定调,不要写进摘要):开头\n\n候选标签:A、B\n已知标签:A",
  );
  expect(await finalize(engine, ["一"], { title: true })).toMatchObject({
    summary: "一",
    title: "题",
    tags: [],
  });
  const joined = { summary: "一\n二", fallbackParts: ["一", "二"] };
  expect(await finalize(engine, ["一", "二"], { title: true })).toEqual({
    ...joined,
    title: "",
    tags: [],
  });
  expect(await finalize(engine, ["一", "二"], { title: true })).toMatchObject({
    ...joined,
    title: "题",
  });
  expect(await finalize(engine, ["一"])).toEqual({ summary: "一", title: "", tags: [] });
  expect(asked).toHaveLength(4);
});
