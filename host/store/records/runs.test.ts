import { expect, test } from "vitest";
import type { WindowRecord } from "./run-records.ts";
import { sampleRun, sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";

function libraryWithSource(sourceId = "report") {
  const store = openTestStore();
  store.sources.insert(sampleSource({ sourceId }));
  return store;
}

const plannedWindow: WindowRecord = {
  runId: "run",
  idx: 0,
  chunkIds: ["a", "b"],
  status: "pending",
  staged: null,
  error: null,
  publishedAt: null,
};

test("runs of one millisecond keep the order in which they were made", () => {
  const { runs } = libraryWithSource();
  for (const runId of ["z", "a", "m"]) runs.insertRun(sampleRun("report", { runId }));
  runs.updateRun("z", { status: "waiting", params: { waitReason: "no_model" } });
  expect(runs.listRunsByStatus(["queued", "waiting"]).map((run) => run.runId)).toEqual([
    "z",
    "a",
    "m",
  ]);
  expect(runs.listRunsByStatus([])).toEqual([]);
  expect(runs.latestRun("report")?.runId).toBe("m");
  expect(runs.getRun("z")).toEqual(
    sampleRun("report", { runId: "z", status: "waiting", params: { waitReason: "no_model" } }),
  );
  runs.updateRun("gone", { status: "done" });
  expect(runs.getRun("gone")).toBeNull();
});

test("a shorter plan leaves no windows of the longer one", () => {
  const { runs } = libraryWithSource();
  runs.insertRun(sampleRun("report", { runId: "run" }));
  for (const idx of [2, 0, 1]) runs.upsertWindow({ ...plannedWindow, idx });
  runs.upsertWindow({ ...plannedWindow, status: "staged", staged: { generation: 1 } });
  runs.deleteWindowsFrom("run", 1);
  expect(runs.listWindows("run")).toEqual([
    { ...plannedWindow, status: "staged", staged: { generation: 1 } },
  ]);
  runs.upsertWindow(plannedWindow);
  expect(runs.getWindow("run", 0)?.staged).toBeNull();
});

test("a local id stays bound to its first memory, until a merge moves it in every run", () => {
  const { runs } = libraryWithSource();
  const binding = { windowIdx: 0, localId: "a1", memoryKind: "node", memoryId: "first" } as const;
  for (const runId of ["one", "two"]) {
    runs.insertRun(sampleRun("report", { runId }));
    runs.insertLocalId({ ...binding, runId });
    runs.insertLocalId({ ...binding, runId, memoryId: "second" });
  }
  expect(runs.lookupLocalId("one", 0, "a1")?.memoryId).toBe("first");
  runs.repointNode("first", "kept");
  expect(["one", "two"].map((runId) => runs.listLocalIds(runId)[0]?.memoryId)).toEqual([
    "kept",
    "kept",
  ]);
});

test("the latest verification of a result is found, and goes with its source", () => {
  const store = libraryWithSource();
  const { runs } = store;
  runs.insertRun(sampleRun("report", { runId: "run" }));
  const verification = {
    runId: "run",
    windowIdx: -1,
    generation: 1,
    resultHash: "hash",
    verifier: "check",
    model: null,
    policyVersion: "1",
    decision: "gray",
    reason: null,
    answers: { grounded: false },
    summary: {},
    inputTokens: 5,
    latencyMs: 7,
    createdAt: "2026-01-01T00:00:00.000Z",
  } as const;
  runs.insertVerification({ ...verification, verificationId: "old" });
  runs.insertVerification({ ...verification, verificationId: "new", decision: "pass" });
  expect(runs.findVerification("run", -1, "hash")).toEqual({
    ...verification,
    verificationId: "new",
    decision: "pass",
  });
  expect(runs.findVerification("run", -1, "other")).toBeNull();
  store.admin.deleteSources(["report"], "source_only");
  expect(runs.listVerifications("run")).toEqual([]);
});

test("a source is unfinished until its latest run is done", () => {
  const store = libraryWithSource("never run");
  const { runs } = store;
  for (const [sourceId, ...statuses] of [
    ["done", "failed", "done"],
    ["again", "done", "running"],
  ] as const) {
    store.sources.insert(sampleSource({ sourceId }));
    for (const status of statuses) {
      runs.insertRun(sampleRun(sourceId, { runId: `${sourceId}: ${status}`, status }));
    }
  }
  expect(runs.unfinishedSourceIds()).toEqual(new Set(["never run", "again"]));
  const latest = runs.latestRuns(["done", "again", "never run"]);
  expect([...latest.values()].map((run) => run.runId)).toEqual(["done: done", "again: running"]);
  const runId = "again: running";
  for (const [idx, status] of (["published", "staged", "failed"] as const).entries()) {
    runs.upsertWindow({ ...plannedWindow, runId, idx, status });
  }
  expect(runs.countWindows([runId, "done: done"])).toEqual(
    new Map([[runId, { done: 2, published: 1, failed: 1, total: 3 }]]),
  );
});
