/*
 * Checks what a frame shows and how the model moves, without a canvas or a camera. Cases about
 * links, picking and names build a small graph and send it through one frame in the order that
 * drawing uses: bodies are projected and sorted, links batched, names placed. Cases about gliding
 * and revealing drive the model alone with hand-picked times, so no real clock is involved.
 * Everything rests on exact numbers, so changing a duration or an offset in the engine changes the
 * expectations here.
 */
import { expect, test } from "vitest";
import { PALETTES } from "#window/canvas";
import type { Vector } from "../layout/directions.ts";
import { placeBodies, type Frame } from "./frame.ts";
import { GalaxyModel, revealFactor } from "./galaxy-model.ts";
import { hitAt } from "./hits.ts";
import type { EngineLink, EngineNode } from "./items.ts";
import { batchLinks } from "./links.ts";
import { labelLines, placeNames } from "./place-names.ts";

const node = (id: string, lv: number, P: Vector, parentId?: string): EngineNode => ({
  id,
  name: id,
  kind: "knowledge",
  dim: 0,
  m: 1,
  lv,
  leaf: false,
  parentId,
  P,
});
const link = (from: string, to: string): EngineLink => ({
  from,
  to,
  kind: "hierarchy",
  edgeId: `${from}-${to}`,
});

/** A frame in which a node's first two coordinates are its pixels. */
function frameOf(nodes: EngineNode[], links: EngineLink[] = [], selected: string | null = null) {
  const model = new GalaxyModel();
  model.setData(nodes, links, 0);
  model.select(selected);
  const frame: Frame = {
    model,
    // The projection writes into the body itself, as the camera's would; a constant k of 1 keeps
    // radii free of perspective, and a larger z is nearer.
    project: ([x, y, z], out) => Object.assign(out, { x, y, z, k: 1 }),
    now: 0,
    width: 800,
    height: 600,
    zoom: 1,
    palette: PALETTES.dark,
    dimAll: 1,
    noLabels: false,
    nodeScale: 1,
    labelBudget: 90,
    reserved: { left: 0, right: 200, top: 450, bottom: 600 },
  };
  // Must come before links, names and picking, which work on the projected positions and the
  // far-to-near order it leaves in the model.
  placeBodies(frame);
  const batches = batchLinks(frame);
  // Eight pixels per UTF-16 unit stand in for real text measurement, so widths can be worked out
  // by hand.
  return {
    ...placeNames(frame, (_, text) => 8 * text.length),
    edges: batches.flatMap(({ segments }) => segments.map(({ edgeId }) => edgeId!)).toSorted(),
    pick: (x: number, y: number) => hitAt({ bodies: model.bodies, batches }, { x, y })?.id,
  };
}

const tree = [
  node("top", 0, [100, 300, 0]),
  node("mid", 1, [300, 300, 0], "top"),
  node("a", 2, [500, 200, 0], "mid"),
  node("b", 2, [500, 400, 0], "mid"),
];
/**
 * Links and parentId are separate inputs: ancestors of a selection are followed through parentId,
 * so both must describe the same tree.
 */
const treeLinks = [link("top", "mid"), link("mid", "a"), link("mid", "b")];

test.each([
  [null, ["top-mid"]],
  ["a", ["mid-a", "top-mid"]],
  ["mid", ["mid-a", "mid-b", "top-mid"]],
])("with %s selected, the links drawn are %j", (selected, edges) => {
  expect(frameOf(tree, treeLinks, selected).edges).toEqual(edges);
});

test("the node in front is picked, then a link that is drawn, then nothing", () => {
  const { pick } = frameOf(
    [node("front", 2, [204, 300, 50]), ...tree, node("behind", 2, [200, 300, -50])],
    treeLinks,
  );
  // At (200, 300) "behind" lies exactly under the point and "front" 4 pixels off, yet depth
  // decides. The link at y 300 is hit from 5 pixels away but not from 8. The last point is halfway
  // between "mid" and "a", whose link is not drawn without a selection.
  expect([pick(200, 300), pick(250, 305), pick(250, 308), pick(400, 250)]).toEqual([
    "front",
    "top-mid",
    undefined,
    undefined,
  ]);
});

test.each([
  [2, "Growth makes managers", ["Growth makes managers"]],
  [2, "Stoneware matures at 1280", ["Stoneware", "matures at 1280"]],
  [2, "一二三四五六七八九十一二三", ["一二三四五六七", "八九十一二三"]],
  [2, "把 onboarding 流程缩到四步", ["把 onboarding", "流程缩到四步"]],
  [2, "每天最多做四个小时，再多就不快乐", ["每天最多做四个小时，", "再多就不快乐"]],
  [2, "外婆留下来的那只《青瓷碗》的来历", ["外婆留下来的那只", "《青瓷碗》的来历"]],
  [2, "Donaudampfschifffahrtsgesellschaft", ["Donaudampfschifff", "ahrtsgesellschaft"]],
  [3, "🍵".repeat(30), ["🍵".repeat(11), `${"🍵".repeat(10)}…`]],
  [1, "a topic's name never breaks", ["a topic's name never breaks"]],
])("a name of level %i, %s", (lv, name, lines) => {
  expect(labelLines({ name, lv }, false)).toEqual(lines);
});

test("of colliding names a topic's moves below, the next is dimmed and a member's is dropped", () => {
  const { names, dropped } = frameOf([
    node("member", 2, [400, 296, 0]),
    ...["first", "second", "third"].map((id, index) => node(id, 0, [400, 300, -index])),
    node("at the top", 0, [100, 70, 0]),
    node("off screen", 0, [-100, 300, 0]),
  ]);
  // A name sits 22 pixels above its node or 30 below: 300 gives 278 or 330. At y 70 the upper
  // place would be 48, so the name goes to 100.
  expect(
    Object.fromEntries(names.map(({ body, y, isDimmed }) => [body.node.id, [y, isDimmed]])),
  ).toEqual({
    first: [278, false],
    second: [330, false],
    third: [330, true],
    "at the top": [100, false],
  });
  expect(dropped).toBe(1);
});

test("a neighbour's name moves into free room, and is never written over another", () => {
  const ids = ["first", "second", "third"];
  const { names } = frameOf(
    [node("topic", 0, [100, 300, 0]), ...ids.map((id, index) => node(id, 2, [400, 300, -index]))],
    ids.map((id) => link("topic", id)),
    "topic",
  );
  expect(names.map(({ body, y }) => [body.node.id, y > 300])).toEqual([
    ["topic", false],
    ["first", false],
    ["second", true],
  ]);
});

test("nodes glide on from where they are shown, and new ones grow out of a neighbour", () => {
  const model = new GalaxyModel();
  const xAt = (now: number, id: string) => {
    model.advance(now);
    return model.get(id)!.at[0];
  };
  model.setData([node("a", 0, [0, 0, 0])], [], 0);
  model.setData([node("a", 0, [80, 0, 0])], [], 1000);
  // Halfway through the 450 ms glide, (1 - 0.5)³ = 0.125 of the way is left: 80 - 80 × 0.125 = 70.
  expect(xAt(1225, "a")).toBe(70);
  model.setData(
    [node("a", 0, [0, 0, 0]), node("new", 1, [9, 0, 0]), node("alone", 1, [5, 0, 0])],
    [link("new", "a")],
    1225,
  );
  expect(["a", "new", "alone"].map((id) => xAt(1225, id))).toEqual([70, 70, 5]);
  expect(["a", "new"].map((id) => xAt(1675, id))).toEqual([0, 9]);
  // Holds only because xAt has already advanced the model to 1675, which ends the glide.
  expect(model.isMoving(1675)).toBe(false);
});

test("revealed links wait for the glide and then appear one after another", () => {
  const model = new GalaxyModel();
  const factors = (now: number) => model.strands.map((strand) => revealFactor(strand, now));
  model.setData(tree, treeLinks.slice(0, 1), 0);
  model.setData(tree, treeLinks, 0, true);
  // The glide ends at 1800; the two new links start at 1800 and 2700 and take 400 ms each, so 2000
  // and 2900 each catch one half faded in.
  expect([1800, 2000, 2900, 4000].map(factors)).toEqual([
    [1, 0, 0],
    [1, 0.5, 0],
    [1, 1, 0.5],
    [1, 1, 1],
  ]);
  model.setData(tree, treeLinks, 100);
  expect(factors(100)).toEqual([1, 1, 1]);
});

test("no name stands under the legend, not even a topic's", () => {
  const { names } = frameOf([
    node("topic", 0, [100, 520, 0]),
    node("half under it", 2, [230, 520, 0]),
    node("beside", 2, [400, 520, 0]),
  ]);
  // "half under it" is 13 × 8 = 104 pixels wide and centred on 230, so it begins at 178, inside
  // the legend's right edge of 200.
  expect(names.map(({ lines }) => lines.join())).toEqual(["beside"]);
});
