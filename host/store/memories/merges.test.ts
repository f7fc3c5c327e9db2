/*
 * Runs the merge queue against a fresh store in each test: proposing, deciding, listing and moving
 * pairs. The helper fills in a pending candidate whose id spells the sides in the order given, so
 * an id can differ from the stored order of the pair.
 */
import { expect, test } from "vitest";
import type { MergeCandidate } from "./merges.ts";
import { openTestStore } from "#test/samples/store";

function candidate(aId: string, bId: string, fields: Partial<MergeCandidate> = {}): MergeCandidate {
  return {
    candidateId: `${aId}+${bId}`,
    aId,
    bId,
    kind: "person",
    reason: "same_name",
    status: "pending",
    createdAt: "2026-01-01T00:00:00.000Z",
    decidedAt: null,
    ...fields,
  };
}

test("a pair is asked once, whichever way round and whatever the user said", () => {
  const { merges } = openTestStore();
  expect(merges.propose(candidate("y", "x"))).toBe(true);
  expect(merges.propose(candidate("x", "y"))).toBe(false);
  // The id stays "y+x" although the row was stored with x as its first side; decisions find the
  // row by id, not by pair.
  merges.decide("y+x", "rejected", "2026-01-02T00:00:00.000Z");
  expect(merges.propose(candidate("x", "y"))).toBe(false);
  expect(merges.confirmedBetween("y", "x")).toBe(false);
  merges.decide("y+x", "confirmed", "2026-01-02T00:00:00.000Z");
  expect(merges.confirmedBetween("y", "x")).toBe(true);
  expect(merges.listPending()).toEqual([]);
});

test("pairs that a model linked come first", () => {
  const { merges } = openTestStore();
  merges.propose(candidate("a", "b"));
  merges.propose(
    candidate("c", "d", { reason: "model_link", createdAt: "2026-02-01T00:00:00.000Z" }),
  );
  expect(merges.listPending().map((each) => each.candidateId)).toEqual(["c+d", "a+b"]);
  expect(merges.listPending(0)).toHaveLength(1);
});

test("after a merge the dropped node's questions go to the kept one, none twice", () => {
  const { merges } = openTestStore();
  const pairs = [
    ["drop", "keep"],
    ["drop", "known"],
    ["keep", "known"],
    ["a", "drop"],
    ["drop", "z"],
  ] as const;
  for (const [aId, bId] of pairs) merges.propose(candidate(aId, bId));
  // "drop+keep" would pair the node with itself and "drop+known" would repeat "keep+known", so
  // both are deleted; only the pairs with a and z move, which gives 2.
  expect(merges.repoint("drop", "keep")).toBe(2);
  expect(merges.listPending().map(({ aId, bId }) => [aId, bId])).toEqual([
    ["keep", "known"],
    ["a", "keep"],
    ["keep", "z"],
  ]);
});
