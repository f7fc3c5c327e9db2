/*
 * Checks where `layoutGalaxy` puts nodes and that input order does not matter, then tests
 * `separateNodes` alone. The table's nodes have no radius, so their distances come straight from
 * the shell formulas. In the crowded case every node has a radius, so the overlap passes take part
 * too.
 */
import { expect, test } from "vitest";
import type { Vector } from "./directions.ts";
import { layoutGalaxy, type LayoutNode } from "./galaxy.ts";
import { separateNodes } from "./separate.ts";

/**
 * Radius 0 keeps a node out of `separateNodes`, and depth 99 doubles as the orphan mark.
 */
const node = (id: string, depth: number, parentId?: string, radius = 0): LayoutNode => ({
  id,
  depth,
  orphan: depth === 99,
  parentId,
  radius,
});
/** The distance from the origin before the galaxy was flattened. */
const shellOf = ([x, y, z]: Vector) => Math.hypot(x, y / 0.82, z);

// The node measured is `x`. Two topics stand at 68 + 9 × 2 = 86 and move the first shell to 118 +
// 22 = 140. Level 2 varies by up to 7 around 160, hence 153 to 167. Orphans start at 142 or 248
// and reach at most 36 farther.
test.each<[string, LayoutNode[], number, number]>([
  ["a single topic is at the origin", [node("x", 0), node("m", 1, "x")], 0, 0],
  ["its member is on the first shell", [node("t", 0), node("x", 1, "t")], 118, 118],
  ["two topics stand apart", [node("x", 0), node("u", 0)], 86, 86],
  ["and push the shells out", [node("t", 0), node("u", 0), node("x", 1, "t")], 140, 140],
  [
    "a deeper member is near the second shell",
    [node("t", 0), node("m", 1, "t"), node("x", 2, "m")],
    153,
    167,
  ],
  ["without trees, orphans come close", [node("x", 99)], 142, 178],
  ["with trees, they float outside", [node("t", 0), node("m", 1, "t"), node("x", 99)], 248, 284],
  [
    "a parent that is no shallower makes an orphan",
    [node("t", 0), node("m", 1, "t"), node("x", 1, "m")],
    248,
    284,
  ],
])("%s", (_, nodes, least, most) => {
  const shell = shellOf(layoutGalaxy(nodes).positions.get("x")!);
  expect(shell).toBeGreaterThanOrEqual(least - 1e-6);
  expect(shell).toBeLessThanOrEqual(most + 1e-6);
});

test("a crowded galaxy is the same in any order of its nodes, and no two of them touch", () => {
  const nodes = Array.from({ length: 400 }, (_, index) => {
    if (index < 4) return node(`n${index}`, 0, undefined, 12);
    return index < 20
      ? node(`n${index}`, 1, `n${index % 4}`, 9)
      : node(`n${index}`, 2, `n${4 + (index % 16)}`, 5.5);
  });
  const { positions, radius } = layoutGalaxy(nodes);
  expect(layoutGalaxy(nodes.toReversed())).toEqual({ positions, radius });
  const gaps = nodes.flatMap((a, index) =>
    nodes.slice(0, index).map((b) => {
      const [from, to] = [positions.get(a.id)!, positions.get(b.id)!];
      return (
        Math.hypot(...from.map((value, axis) => value - to[axis]!)) - (a.radius! + b.radius!) * 1.6
      );
    }),
  );
  // The passes aim for a gap of 2 but end after 40 at the latest, so slightly less is accepted.
  expect(gaps.reduce((a, b) => Math.min(a, b))).toBeGreaterThan(1.5);
  expect(layoutGalaxy([])).toEqual({ positions: new Map(), radius: 0 });
});

test("two nodes at one point are taken apart, and one without weight stays", () => {
  const positions = new Map<string, Vector>([
    ["a", [0, 0, 0]],
    ["b", [0, 0, 0]],
  ]);
  separateNodes(
    positions,
    new Map([
      ["a", 5],
      ["b", 5],
    ]),
    (id) => (id === "a" ? 0 : 1),
  );
  // With weight 0 for `a`, `b` makes the whole move: (5 + 5) × 1.6 + 2 = 18.
  expect(Math.hypot(...positions.get("a")!)).toBe(0);
  expect(Math.hypot(...positions.get("b")!)).toBeCloseTo(18);
});
