import { expect, test } from "vitest";
import type { Box } from "#window/canvas";
import { hitAt, pointX, timePointRadius } from "./geometry.ts";
import { Fades, placeKid, placeRingLabel, takeRoom } from "./label-places.ts";

test.each([
  [1200, 5, [250, 425, 600, 775, 950]],
  [400, 5, [90, 145, 200, 255, 310]],
  [1200, 2, [250, 950]],
  [1200, 1, [250]],
])("on %i px, %i points stand at %j", (width, length, places) =>
  expect(Array.from({ length }, (_, index) => pointX(index, length, width))).toEqual(places),
);

test.each([
  [0, 0, 1.5],
  [40, 0, 2.5],
  [1, 1, 6.3],
  [36, 1, 20.8],
  [144, 1, 26.8],
])("%i entries of which %i are memories make a point of radius %d", (count, nodeCount, radius) =>
  expect(timePointRadius({ count, nodeCount })).toBeCloseTo(radius),
);

test("a memory that passes a point can be clicked where it is the nearer one", () => {
  const hits = [
    { x: 0, y: 0, r: 25 },
    { x: 20, y: 0, r: 3 },
  ];
  expect([10, 11, 33, 34].map((x) => hitAt(hits, { x, y: 0 })?.r)).toEqual([25, 3, 3, undefined]);
});

const text = { width: 80, size: 12 };
const avoid = { x: 300, y: 200, r: 30 };

test.each([
  ["keeps to its outer side", { x: 400, y: 100, isRight: true }, "r"],
  ["turns back at the canvas's edge", { x: 520, y: 100, isRight: true }, "l"],
  ["turns away from the selected point", { x: 240, y: 200, isRight: true }, "l"],
  ["rises above it when both sides are blocked", { x: 300, y: 190, isRight: true }, "ru"],
  ["sinks below it", { x: 300, y: 210, isRight: false }, "ld"],
])("a label %s", (_, dot, pick) => expect(placeRingLabel(dot, text, 600, avoid).pick).toBe(pick));

test("the title of a memory under a card stands beside the card", () => {
  const { spots, pick } = placeRingLabel({ x: 650, y: 100, isRight: true }, text, 600, avoid);
  expect(spots.find(({ id }) => id === pick)).toMatchObject({ align: "right", x: 582 });
});

test("a branch moves clear of the selected point", () => {
  expect(placeKid({ x: 400, y: 205 }, text, avoid).pick).toBe("k");
  const { spots, pick } = placeKid({ x: 250, y: 205 }, text, avoid);
  expect(spots.find(({ id }) => id === pick)?.y).toBeCloseTo(230 + 0.8 * text.size);
});

test("a label fades from spot to spot, and starts from nothing after it was away", () => {
  const fades = new Fades();
  function frame(seconds: number, isRight: boolean) {
    fades.beginFrame(seconds);
    const placing = placeRingLabel({ x: 300, y: 0, isRight }, text, 600, undefined);
    return fades.of("label", placing).map(([{ id }, fade]) => `${id} ${fade}`);
  }
  expect([frame(0, true), frame(1, true), frame(0.06, false)]).toEqual([
    [],
    ["r 1"],
    ["r 0.75", "l 0.25"],
  ]);
  fades.beginFrame(0.06);
  expect(frame(0.06, false)).toEqual(["l 0.25"]);
});

test("where labels meet, the first to come is shown", () => {
  const taken: Box[] = [];
  const pickAt = (y: number) =>
    takeRoom(placeRingLabel({ x: 300, y, isRight: true }, text, 600, undefined), text, taken).pick;
  expect([0, 5, 10, 20].map(pickAt)).toEqual(["r", "", "", "r"]);
});
