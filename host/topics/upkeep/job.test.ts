/*
 * Checks when passes over the topics start, wait, fold together or fail. Notes put into a topic
 * garden give the passes something to group, and the garden's `grow` stands for a run that the
 * user starts. The background job is reached in three ways: by a direct request, by one that waits
 * for an ingest to end, and by the maintenance timer, which must also react to deletions.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { AgentEngine } from "#engine";
import { deleteMemorySources, setDeletedMembersReconciler } from "#managing";
import { topicGarden } from "#test/samples/topics";
import {
  holdHierarchyWork,
  isSemanticHierarchyRunning,
  reconcileDeletedMembers,
  reconcileHierarchyAfterIngest,
  reconcileWhenIdle,
  runSemanticHierarchy,
  semanticHierarchyStatus,
  startGraphMaintenance,
  CANDIDATES,
} from "#topics";

/**
 * Lets a group become a topic in the pass that finds it, without having to stay together for days
 * first.
 */
const AT_ONCE = { stableDays: 0 };

test("requests fold into one job, which goes round again for what came during its pass", async () => {
  const garden = topicGarden();
  const { store, deps } = garden;
  const request = () => reconcileHierarchyAfterIngest(store, deps, AT_ONCE);
  garden.notes("kiln", 11);
  garden.beforeNaming = () => {
    // Only the first naming adds a note; otherwise each further round would ask for yet another
    // one.
    if (garden.namings.length > 1) return;
    garden.notes("kiln", 1);
    void request();
  };
  const job = request();
  // Both requests fall into the same turn of the event loop, before the job has begun, so the
  // second gets the first one's promise.
  expect(request()).toBe(job);
  await expect(garden.grow()).rejects.toMatchObject({ code: "graph_link_running" });
  await job;
  // The 11 notes from the start and the one added during the first round: the second round has
  // picked it up.
  expect(garden.topics()["Topic kiln"]?.memberIds).toHaveLength(12);
  expect(semanticHierarchyStatus(store)).toEqual({
    running: false,
    runId: expect.stringMatching(/^semantic_/),
    progress: null,
  });
});

test("a request that waits for the end of an ingest refuses nobody, and a hold drops it", async () => {
  const garden = topicGarden();
  const { store, deps } = garden;
  garden.notes("kiln", 11);
  const isIngesting = vi.fn<() => boolean>(() => true);
  const waiting = reconcileWhenIdle(store, deps.engine, isIngesting);
  // The request pauses half a second before it first asks, so the test has to wait until it really
  // hangs on the ingest.
  await expect.poll(() => isIngesting).toHaveBeenCalled();
  expect(isSemanticHierarchyRunning(store)).toBe(false);
  const { runId } = await garden.grow();

  const release = holdHierarchyWork(store);
  await expect(garden.grow()).rejects.toMatchObject({ code: "graph_link_running" });
  release();
  isIngesting.mockReturnValue(false);
  await waiting;
  // Still the run from before the hold: although the ingest is over, the dropped request has
  // started none of its own.
  expect(semanticHierarchyStatus(store).runId).toBe(runId);
  expect((await garden.grow()).error).toBeNull();
});

test("for want of the sentence model a new record's topics wait, and only the user's wish fetches it", async () => {
  const { store, notes, deps } = topicGarden();
  const { engine } = deps;
  const fetch = vi.spyOn(globalThis, "fetch").mockRejectedValue(new Error("no network"));
  onTestFinished(() => fetch.mockRestore());
  notes("kiln", 11);
  await reconcileWhenIdle(store, engine, () => false);
  // The background request ends quietly without the model and leaves the download alone.
  expect(fetch).not.toHaveBeenCalled();
  const { error } = await runSemanticHierarchy(store, { engine });
  // A run the user asked for tries the download, and reports its failure in the result instead of
  // rejecting.
  expect(error).toContain("no network");
});

test("maintenance makes the topic whose days are over, at the first look with a model", async () => {
  const garden = topicGarden();
  const { store, deps } = garden;
  garden.notes("kiln", 11);
  // Dated years back, so the three days are long over when maintenance looks with the present
  // time.
  await garden.grow({ stableDays: 3, now: "2020-01-01T00:00:00Z" });
  expect(store.settings.get(`${CANDIDATES}2`)).toMatchObject([{ materialized: false }]);

  // The first two looks find no engine and must end without a pass; the third gets one.
  const engines = [null, null];
  const getEngine = () => Promise.resolve(engines.length > 0 ? engines.pop()! : deps.engine);
  onTestFinished(startGraphMaintenance(store, { getEngine, initialDelayMs: 0, intervalMs: 1 }));
  await expect.poll(() => Object.keys(garden.topics())).toEqual(["Topic kiln"]);
  // An interval must be at least 1 ms, while the first delay may be 0.
  expect(() => startGraphMaintenance(store, { getEngine, intervalMs: 0 })).toThrow(RangeError);
});

test("a topic that lost a member is named anew soon, not hours later", async () => {
  const garden = topicGarden();
  const { store, deps } = garden;
  setDeletedMembersReconciler(reconcileDeletedMembers);
  const [gone] = garden.notes("kiln", 11);
  await garden.grow();
  const getEngine = vi.fn<() => Promise<AgentEngine>>(async () => deps.engine);
  onTestFinished(startGraphMaintenance(store, { getEngine, initialDelayMs: 0 }));
  // The first look has to be under way before the deletion. The next regular one is six hours off,
  // so only the deletion can bring it forward.
  await expect.poll(() => getEngine).toHaveBeenCalledOnce();

  deleteMemorySources(store, { sourceIds: [gone!.sourceId], mode: "exclusive" });
  // With its summary erased the topic is hidden at once, until the next pass names the 10 members
  // that are left.
  expect(garden.topics()).toEqual({});
  await expect.poll(() => garden.topics()["Topic kiln"]?.memberIds).toHaveLength(10);
});
