/*
 * Runs the camera without a canvas, against a plain view object and an owner that feeds each level
 * it hears straight back. Most checks let the ease run out and then compare the zoom or the
 * projected place of a point. With levels 0 to 3 one level is a factor of 2^(1/3), so they settle
 * at 1, 1.26, 1.587 and 2.
 */
import { expect, test } from "vitest";
import { wheelZoomFactor } from "#window/canvas";
import type { Vector } from "../layout/directions.ts";
import { Camera } from "./camera.ts";

/** A camera over levels 0 to 3, whose owner adopts every level it hears of. */
function cameraAt(
  level: number,
  view = { width: 1000, height: 800, radius: 200, smallestRadius: 4.2 },
) {
  // The camera asks for the view each time, so a test can resize the canvas by changing this
  // object.
  const camera = new Camera(() => view);
  const heard: number[] = [];
  const adopt = (next: number) =>
    camera.setLevels({ level: next, min: 0, max: 3, defaultLevel: 2, onLevel });
  function onLevel(next: number) {
    heard.push(next);
    adopt(next);
  }
  function settle(): number {
    for (let frame = 0; frame < 100; frame++) camera.advance();
    return Number(camera.zoom.toFixed(3));
  }
  adopt(level);
  settle();
  const shownAt = (point: Vector) => camera.projector()(point, { x: 0, y: 0, z: 0, k: 1 });
  return { camera, view, heard, adopt, settle, shownAt };
}

test("the buttons walk whole levels within their range, and free steps beyond it", () => {
  const { camera, heard, settle } = cameraAt(1);
  const step = (direction: 1 | -1) => {
    camera.stepZoom(direction);
    return settle();
  };
  expect(Array.from({ length: 4 }, () => step(1))).toEqual([1.587, 2, 2.5, 3.125]);
  // On the way down 2.5 lands on 2, the top level, before whole levels resume. Below level 0 the
  // steps are free again until the minimum of 0.5 holds them.
  expect(Array.from({ length: 10 }, () => step(-1))).toEqual([
    2.5, 2, 1.587, 1.26, 1, 0.8, 0.64, 0.512, 0.5, 0.5,
  ]);
  // Free steps outside the range stay at the nearest level, so the owner hears nothing about them.
  expect(heard).toEqual([2, 3, 2, 1, 0]);
  expect(camera.isEasing).toBe(false);
});

test.each([
  [100, 0.8],
  [-100, 1.25],
  [5, 0.942],
])(
  "a wheel's delta of %i zooms by %f, and what is under the pointer stays there",
  (delta, factor) => {
    const { camera, shownAt } = cameraAt(3);
    const before = shownAt([80, -40, 30]);
    camera.zoomBy(wheelZoomFactor(delta), before);
    // Level 3 settles at zoom 2, so dividing by 2 leaves the wheel's factor.
    expect(camera.zoom / 2).toBeCloseTo(factor, 3);
    expect(shownAt([80, -40, 30])).toMatchObject({
      x: expect.closeTo(before.x),
      y: expect.closeTo(before.y),
    });
  },
);

test.each([
  [1200, 600],
  [804, 260],
])(
  "on a canvas of %i pixels a focused node stays at %i while its level eases in, and reset goes back to the first view",
  (width, x) => {
    const { camera, adopt, settle, shownAt } = cameraAt(2, {
      width,
      height: 800,
      radius: 200,
      smallestRadius: 4.2,
    });
    const point: Vector = [150, 60, -20];
    const first = shownAt(point);
    adopt(3);
    camera.turnBy(120, 40);
    camera.focus(point);
    // The ease towards level 3 is still running when the focus comes, and it takes the focus spot
    // as its anchor. On 804 pixels the card leaves 460, and 200 less gives 260; on 1200 the centre
    // at 600 is free.
    expect(settle()).toBe(2);
    expect(shownAt(point)).toMatchObject({ x: expect.closeTo(x), y: expect.closeTo(400) });
    camera.reset();
    settle();
    expect(shownAt(point)).toMatchObject({
      x: expect.closeTo(first.x),
      y: expect.closeTo(first.y),
    });
  },
);

test("in a small window a card covers neither a node's neighbours nor an edge", () => {
  const { camera, view, settle, shownAt } = cameraAt(2);
  view.width = 804;
  const [node, left, right]: Vector[] = [
    [0, 0, 0],
    [-60, 20, 0],
    [150, 30, 0],
  ];
  const isInSight = (point: Vector) => shownAt(point).x > 0 && shownAt(point).x < 804 - 344;
  camera.focus(node!, [left!, right!]);
  settle();
  expect([node!, left!, right!].map(isInSight)).toEqual([true, true, true]);
  camera.panBy(200, 0);
  camera.uncover([left!, right!]);
  expect([left!, right!].map(isInSight)).toEqual([true, true]);
  const { x } = shownAt(right!);
  // The first call used up either the hidden part or the room at the left, so a second one has
  // nothing to move.
  camera.uncover([left!, right!]);
  expect(shownAt(right!).x).toBeCloseTo(x);
  // Where there is room, names fit beside an edge's card too, which is wider than a node's.
  camera.uncover([right!]);
  expect(shownAt(right!).x + 65).toBeCloseTo(804 - 386);
});

test("a canvas without an area leaves the zoom alone until it has one again", () => {
  const { camera, view, settle } = cameraAt(1);
  view.width = 0;
  camera.zoomBy(1.25, { x: 0, y: 0 });
  camera.stepZoom(1);
  // The wheel's zoom is dropped, while the button's target is kept and waits for the canvas to
  // have an area.
  expect(settle()).toBe(1.26);
  view.width = 1000;
  expect(settle()).toBe(1.587);
});
