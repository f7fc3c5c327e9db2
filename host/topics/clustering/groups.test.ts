import { expect, test } from "vitest";
import { groupsOf } from "./groups.ts";

type Point = { vector: number[]; scopeKey?: string; owner?: string };

/** The groups, each as the positions of its members. */
function group(points: Point[], threshold: number): number[][] {
  const members = points.map(({ scopeKey = "general" }, at) => ({
    ref: { kind: "node" as const, id: String(at) },
    scopeKey,
  }));
  const vectors = new Map(points.map(({ vector }, at) => [`node:${at}`, vector]));
  const owners = new Map(points.flatMap(({ owner }, at) => (owner ? [[`node:${at}`, owner]] : [])));
  const groups = groupsOf(members, vectors, threshold, owners);
  return groups.map((found) => found.members.map(({ ref }) => Number(ref.id)));
}

const east = { vector: [1, 0] };

test.each<[string, Point[], number, number[][]]>([
  ["a cosine equal to the threshold is enough", [east, { vector: [3, 4] }], 0.6, [[0, 1]]],
  ["one below it is not", [east, { vector: [3, 4] }], 0.61, [[0], [1]]],
  [
    "the later group wins a tie",
    [east, { vector: [0, 1] }, { vector: [1, 1] }],
    0.7,
    [[0], [1, 2]],
  ],
  ["scopes stay apart", [east, { ...east, scopeKey: "project" }, east], 0.75, [[0, 2], [1]]],
  [
    "old topics stay apart",
    [east, { ...east, owner: "a" }, { ...east, owner: "b" }],
    0.75,
    [[0, 1], [2]],
  ],
])("%s", (_, points, threshold, groups) => {
  expect(group(points, threshold)).toEqual(groups);
});

test("among hundreds of groups each member still finds its own", () => {
  const points = Array.from({ length: 600 }, (_, at) => ({
    vector: Array.from({ length: 384 }, (_, axis) => Math.sin(((at % 200) + 1) * (axis + 1) ** 2)),
  }));
  const expected = Array.from({ length: 200 }, (_, at) => [at, at + 200, at + 400]);
  expect(group(points, 0.9)).toEqual(expected);
});
