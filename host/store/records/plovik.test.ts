/*
 * Checks what a second `put` may change in a meeting, that a revision is written only once, and
 * that both disappear with the source they belong to.
 */
import { expect, test } from "vitest";
import type { PlovikMeetingState, PlovikRevisionRecord } from "./plovik.ts";
import { sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";

test("a meeting keeps its first identity and its latest state, and goes with its record", () => {
  const store = openTestStore();
  const meeting = (sourceId: string): PlovikMeetingState => {
    // The meeting's row refers to a source, which therefore has to exist first.
    store.sources.insert(sampleSource({ sourceId }));
    return {
      sourceId,
      sourceNamespace: "space",
      ownerId: "owner",
      meetingId: `meeting of ${sourceId}`,
      latestSequence: "1",
      activeRevision: "r1",
      materialsRevision: "r1",
      title: null,
      recordedAt: "2026-03-02T09:00:00Z",
      pendingRevision: null,
      runId: "run",
    };
  };
  const [first, second] = [meeting("a"), meeting("b")];
  const changed = { ...first, ownerId: "other", latestSequence: "2" };
  for (const state of [first, second, changed]) store.plovik.put(state);
  // Overwriting keeps the row in its place, so "b", inserted second, still counts as the newest.
  expect(store.plovik.list()).toEqual([second, changed]);
  // The search goes by the columns, which keep the first owner, although the state it returns
  // already names "other".
  expect(store.plovik.find("space", "owner", "meeting of a")).toEqual(changed);
  expect(store.plovik.find("space", "other", "meeting of a")).toBeNull();

  const revision = { sourceId: "a", revision: "r1", contentHash: "h" } as PlovikRevisionRecord;
  store.plovik.insertRevision(revision);
  expect(() => store.plovik.insertRevision(revision)).toThrow("UNIQUE");
  expect(store.plovik.revision("a", "r1")).toEqual(revision);
  expect(store.plovik.revision("b", "r1")).toBeNull();
  // The tables pass the deletion on, from the source to its meeting and from there to the
  // revisions.
  store.admin.deleteSources(["a"], "source_only");
  expect(store.plovik.get("a")).toBeNull();
  expect(store.plovik.revisions("a")).toEqual([]);
});
