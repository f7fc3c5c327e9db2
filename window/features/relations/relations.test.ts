import { expect, test } from "vitest";
import { EntityAttention } from "#api";
import { HOME, project, zoomed } from "./camera.ts";
import { relationLabels } from "./labels.ts";
import { relationPoints, type Focus } from "./places.ts";
import { confirmedNeighbors, relationEntities } from "./ranking.ts";

const NOW = Date.parse("2026-03-01T00:00:00Z");
const NOBODY: Focus = { selected: undefined, neighbors: new Set() };

function person(name: string, days: number | null, mentionCount = 1, isFamily = false) {
  const lastMentionAt = days === null ? null : new Date(NOW - days * 86_400_000).toISOString();
  const attention = EntityAttention.parse({
    score: 0,
    lastAt: null,
    eventCount: 0,
    mentionCount,
    lastMentionAt,
    isFamily,
  });
  return { nodeId: name, name, assetClass: "entity" as const, kind: "person", attention };
}
const crowd = (name: string, length: number, days: number | null) =>
  Array.from({ length }, (_, index) => person(`${name}${index}`, days, 500 - index));
const ranked = (...nodes: Parameters<typeof relationEntities>[0]) => relationEntities(nodes, NOW);
const distances = (points: { x: number; y: number }[]) =>
  points.map(({ x, y }) => Math.round(Math.hypot(x, y)));

test.each([
  [-3, "month"],
  [30, "month"],
  [30.001, "quarter"],
  [180, "halfYear"],
  [181, "older"],
  [null, "unknown"],
])("a mention %j days ago is in the band %s", (days, band) =>
  expect(ranked(person("Ann", days))[0]?.band).toBe(band),
);

test("entities rank by mentions, then by recency, then by id; the user and other nodes don't rank", () => {
  const entities = ranked(
    person("undated", null),
    person("old", 9),
    person("b", 1),
    person("a", 1),
    person("often", 400, 2),
    person("self", 0, 9),
    { ...person("place", 0, 9), kind: "place" },
    { ...person("idea", 0, 9), assetClass: "knowledge" },
  );
  expect(entities.map(({ id }) => id)).toEqual(["often", "a", "b", "old", "undated"]);
});

test("only what records state makes two shown entities neighbours", () => {
  const edge = {
    fromNodeId: "ann",
    family: "objective" as const,
    candidate: false,
    inferred: false,
  };
  const edges = [
    { ...edge, toNodeId: "out" },
    { ...edge, fromNodeId: "in", toNodeId: "ann" },
    { ...edge, toNodeId: "ann" },
    { ...edge, toNodeId: "hidden" },
    { ...edge, toNodeId: "other", candidate: true },
    { ...edge, toNodeId: "other", inferred: true },
    { ...edge, toNodeId: "other", family: "attention" as const },
  ];
  const shown = new Set(["ann", "in", "out", "other"]);
  expect([...confirmedNeighbors("ann", edges, shown)].toSorted()).toEqual(["in", "out"]);
});

test("a full map keeps the selected entity, family and neighbours before better-mentioned ones", () => {
  const entities = ranked(
    ...crowd("new", 70, 1),
    ...crowd("old", 70, 400),
    ...crowd("undated", 3, null),
    person("mother", 1, 0, true),
  );
  const points = relationPoints(entities, {
    selected: "new69",
    neighbors: new Set(["new68", "undated2"]),
  });
  const bands = Object.groupBy(points, ({ band }) => band);
  expect([bands.month, bands.older, bands.unknown].map((band) => band?.length)).toEqual([
    22, 41, 1,
  ]);
  expect(points.map(({ id }) => id)).toEqual(
    expect.arrayContaining(["new69", "new68", "mother", "undated2"]),
  );
});

test("an older mention lies further out, unless the band is so full that its members take turns", () => {
  const few = ranked(person("a", 0), person("b", 15), person("c", 90), person("d", 999));
  expect(distances(relationPoints(few, NOBODY))).toEqual([67, 101, 214, 334]);
  expect(distances(relationPoints(ranked(...crowd("p", 15, 0)), NOBODY)).slice(0, 3)).toEqual([
    67, 134, 67,
  ]);
});

const at = (name: string, x: number, y: number) => ({
  ...ranked(person(name, 0))[0]!,
  x,
  y,
  r: 5,
});

test("a label needs room, unless it is the selected entity's", () => {
  const points = [
    at("first", 0, 0),
    at("beside", 20, 0),
    at("above", 200, 0),
    at("𠮷".repeat(13), 200, 16),
    at("ring", 500, 0),
  ];
  const rings = [{ x: 500, y: 20, w: 62 }];
  expect([...relationLabels(points, NOBODY, { labels: rings }).values()]).toMatchObject([
    { text: "first", anchor: "middle" },
    { text: "beside", anchor: "start" },
    { text: "above" },
    { text: `${"𠮷".repeat(11)}…`, anchor: "middle" },
    { text: "ring", anchor: "start" },
  ]);
  const walls = { labels: [-14, 4, 20].map((y) => ({ x: 500, y, w: 200 })) };
  expect(relationLabels(points, NOBODY, walls).has("ring")).toBe(false);
  expect(relationLabels(points, { ...NOBODY, selected: "ring" }, walls).has("ring")).toBe(true);
  const atEdge = [at("Maggie Thorne", -280, 0)];
  expect([...relationLabels(atEdge, NOBODY, { mapWidth: 600 }).values()]).toMatchObject([
    { text: "Maggie Thorne", anchor: "start" },
  ]);
  // A line that leaves downwards has the name at the circle's side, one to the side has it below.
  const anchorBesideLineTo = (x: number, y: number) => {
    const lines = [{ from: { x: 0, y: 0 }, to: { x, y } }];
    return relationLabels([at("ring", 0, 0)], NOBODY, { lines }).get("ring")?.anchor;
  };
  expect([anchorBesideLineTo(0, 90), anchorBesideLineTo(400, 0)]).toEqual(["start", "middle"]);
  const row = Array.from({ length: 30 }, (_, index) => at(`p${index}`, 100 * index, 0));
  expect(relationLabels(row, NOBODY).size).toBe(18);
});

test("a zoom keeps what lies under the pointer, also at its limit", () => {
  const points = relationPoints(ranked(person("Ann", 40)), NOBODY);
  const size = { width: 800, height: 600 };
  const before = project(points, size, HOME).drawn[0]!;
  const camera = zoomed(HOME, 100, before);
  const after = project(points, size, camera).drawn[0]!;
  expect(camera.zoom).toBe(2.5);
  expect(Math.hypot(after.x - before.x, after.y - before.y)).toBeCloseTo(0);
});
