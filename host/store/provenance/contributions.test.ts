import { expect, test } from "vitest";
import type { Assertion, ContributionRecord } from "./contributions.ts";
import { sampleContribution } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";

const NOW = "2026-04-01T00:00:00.000Z";

function ids(contributions: ContributionRecord[] = []): string[] {
  return contributions.map(({ contribId }) => contribId);
}

function graphLink(phase: string): Assertion {
  return { evidenceIds: [], attributes: { graphLink: { phase } } };
}

test("contributions are listed by memory, oldest first, with or without a status", () => {
  const { contributions } = openTestStore();
  for (const [contribId, status, day] of [
    ["late", "retired", "03"],
    ["early", "active", "01"],
    ["middle", "provisional", "02"],
  ] as const) {
    const createdAt = `2026-01-${day}T00:00:00.000Z`;
    contributions.insert(sampleContribution({ contribId, status, createdAt, memoryId: "node" }));
  }
  expect(ids(contributions.listByMemory("node", "node", []))).toEqual(["early", "middle", "late"]);
  expect(ids(contributions.listByMemory("node", "node", ["active", "retired"]))).toEqual([
    "early",
    "late",
  ]);
  expect(contributions.listByMemory("event", "node")).toEqual([]);
  contributions.setStatus(["early", "middle"], "retracted", NOW);
  const byMemory = contributions.listByMemories("node", ["node", "other"], ["retracted"]);
  expect([...byMemory.keys()]).toEqual(["node"]);
  expect(ids(byMemory.get("node"))).toEqual(["early", "middle"]);
  expect(contributions.get("early")?.updatedAt).toBe(NOW);
});

test("a merge moves every live reference to the kept node and leaves words and history alone", () => {
  const { contributions } = openTestStore();
  const before: Record<string, Assertion> = {
    holder: { assertedEntityId: "drop", name: "drop", evidenceIds: [] },
    lists: { aboutEntityIds: ["keep", "x", "drop"], participants: ["drop"], evidenceIds: [] },
    correction: {
      attributes: { attributionCorrection: { contribId: "old", assertedEntityId: "drop" }, n: 1 },
      evidenceIds: [],
    },
    correctedOnly: {
      attributes: { attributionCorrection: { contribId: "old" } },
      evidenceIds: [],
    },
    words: { name: "drop", supersedesId: "drop", evidenceIds: [] },
    history: { subjectId: "drop", evidenceIds: [] },
  };
  for (const [contribId, assertion] of Object.entries(before)) {
    const status = contribId === "history" ? "retired" : "active";
    contributions.insert(
      sampleContribution({ contribId, memoryId: `of ${contribId}`, assertion, status }),
    );
  }
  const touched = contributions.repointNodeReferences(
    "drop",
    "keep",
    new Map([["old", "new"]]),
    NOW,
  );
  expect(touched.map(({ memoryId }) => memoryId)).toEqual([
    "of holder",
    "of lists",
    "of correction",
    "of correctedOnly",
  ]);
  const after = Object.keys(before).map((id) => [id, contributions.get(id)!.assertion]);
  expect(Object.fromEntries(after)).toEqual({
    ...before,
    holder: { assertedEntityId: "keep", name: "drop", evidenceIds: [] },
    lists: { aboutEntityIds: ["keep", "x"], participants: ["keep"], evidenceIds: [] },
    correction: {
      attributes: { attributionCorrection: { contribId: "new", assertedEntityId: "keep" }, n: 1 },
      evidenceIds: [],
    },
    correctedOnly: {
      attributes: { attributionCorrection: { contribId: "new" } },
      evidenceIds: [],
    },
  });
});

test("a source counts the nodes that it supports now, each once", () => {
  const { contributions } = openTestStore();
  for (const fields of [
    { memoryId: "a" },
    { memoryId: "a", status: "provisional" },
    { memoryId: "b" },
    { memoryId: "c", status: "retired" },
    { memoryId: "d", memoryKind: "event" },
  ] as const) {
    contributions.insert(sampleContribution({ ...fields, sourceId: "report", runId: "run" }));
  }
  expect(contributions.countNodesBySource(["report", "other"])).toEqual(new Map([["report", 2]]));
  expect(contributions.memoryIdsBySource("report")).toHaveLength(4);
  expect(contributions.listByRun("run", ["retired"])).toHaveLength(1);
});

test("only live links of the graph itself count as link edges", () => {
  const { contributions } = openTestStore();
  for (const [memoryId, fields] of Object.entries({
    linked: { origin: "system", assertion: graphLink("link") },
    judged: { origin: "system", assertion: graphLink("judge") },
    retired: { origin: "system", assertion: graphLink("link"), status: "retired" },
    extracted: { origin: "extract", assertion: graphLink("link") },
  } as const)) {
    contributions.insert(sampleContribution({ ...fields, memoryId, memoryKind: "edge" }));
  }
  expect(contributions.graphLinkEdgeIds()).toEqual(new Set(["linked"]));
});
