import { expect, test } from "vitest";
import { sampleNode } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import type { ClusterState } from "./structure.ts";

test("a topic keeps the time of its promotion and counts its weak evaluations", () => {
  const { graph, structure } = openTestStore();
  const { nodeId } = sampleNode();
  graph.writeNode(sampleNode({ nodeId }), "");
  const state: ClusterState = {
    nodeId,
    tier: "root",
    memberCount: 5,
    sourceCount: 2,
    promotedAt: "2026-01-01",
    frozenUntil: null,
    belowFloorCycles: 0,
    lastEvaluatedAt: "2026-01-01",
  };
  structure.upsertClusterState(state);
  structure.upsertClusterState({ ...state, memberCount: 6, promotedAt: "2026-02-02" });
  expect(structure.bumpBelowFloor("other", "2026-03-03")).toBe(0);
  expect(structure.bumpBelowFloor(nodeId, "2026-03-03")).toBe(1);
  expect(structure.bumpBelowFloor(nodeId, "2026-03-04")).toBe(2);
  expect(structure.listClusterStates()).toEqual([
    { ...state, memberCount: 6, belowFloorCycles: 2, lastEvaluatedAt: "2026-03-04" },
  ]);
  structure.resetBelowFloor(nodeId, "2026-03-05");
  expect(structure.getClusterState(nodeId)?.belowFloorCycles).toBe(0);
  graph.deleteNode(nodeId);
  expect(structure.getClusterState(nodeId)).toBeNull();
});
