/*
 * Tests the animations as plain functions of time, without drawing anything. A table checks single
 * poses at chosen moments, a second test follows the kite's string over time, and a third checks
 * that whatever moves is also drawn. Four artworks are imported directly and the rest are loaded
 * through SCENE, with top-level awaits, because `test.each` needs them when the tests are
 * declared.
 */
import { expect, test } from "vitest";
import { SCENE, type Artwork, type Poses } from "#window/ui";
import { artwork as box } from "./artwork/empty-box.ts";
import { artwork as kite } from "./artwork/kite.ts";
import { artwork as offline } from "./artwork/offline.ts";
import { artwork as working } from "./artwork/working.ts";

const sceneOf = async (name: keyof typeof SCENE) => (await SCENE[name].load()).artwork;
/**
 * `satisfies` checks the artworks but keeps their names as literal keys, so a misspelt name in the
 * table below does not compile. "kite" and "small kite" are separate entries, the second loaded
 * from SCENE.
 */
const artworks = {
  kite,
  offline,
  box,
  working,
  error: await sceneOf("error"),
  empty: await sceneOf("empty"),
  network: await sceneOf("network"),
  done: await sceneOf("done"),
  receiving: await sceneOf("receiving"),
  peeking: await sceneOf("peeking"),
  loading: await sceneOf("loading"),
  "small kite": await sceneOf("kite"),
} satisfies Record<string, Artwork>;

/**
 * Numbers may differ by less than 0.05, and anything else, such as a path, has to match exactly.
 */
const near = (pose: Poses[string]) =>
  Object.fromEntries(
    Object.entries(pose).map(([name, value]) => [
      name,
      typeof value === "number" ? expect.closeTo(value, 1) : value,
    ]),
  );

// Several rows lie beyond one period to check the wrap: the kite's hand at 3550 ms is 150 ms into
// its second tug of 3400 ms, so it is back at 16. For "drop-3" at 1390 ms the offset of 140 leaves
// an age of 1.25 s, so x is 166 * 1.25 = 207.5.
test.each<[keyof typeof artworks, number, string, Poses[string]]>([
  ["kite", 0, "kite", { x: 0, y: 0, rotate: 0 }],
  ["kite", 150, "hand", { y: 16 }],
  ["kite", 200, "kite", { x: -35.55, y: 22, rotate: -4.53 }],
  ["kite", 620, "hand", { y: 0 }],
  ["kite", 3000, "kite", { y: 0 }],
  ["kite", 3550, "hand", { y: 16 }],
  ["offline", 900, "spiral", { rotate: 90 }],
  ["offline", 36_000, "spiral", { rotate: 3600 }],
  ["offline", 1100, "char", { rotate: 1.4 }],
  ["offline", 1100, "crest", { rotate: 0.7 }],
  ["box", 230, "crest", { y: 2.1 }],
  ["box", 460, "crest", { y: 0 }],
  ["box", 730, "hand", { y: 12 }],
  ["box", 950, "hand", { y: 0 }],
  ["box", 2600 + 1180, "hand", { y: 12 }],
  ["working", 450, "hand", { y: 15 }],
  ["working", 0, "drop-0", { x: 0, y: 0, opacity: 0 }],
  ["working", 50, "drop-0", { opacity: 0.96 }],
  ["working", 0, "drop-3", { opacity: 0.07 }],
  ["working", 1250, "drop-0", { x: 105, y: -104.5, opacity: 0 }],
  ["working", 1390, "drop-3", { x: 207.5, y: -54.5 }],
  ["error", 495, "char", { x: 44, y: -16, rotate: 11, scaleY: 1 }],
  ["error", 310, "alarm", { opacity: 1 }],
  ["network", 1800, "spiral", { rotate: 180 }],
  ["empty", 780, "hand", { y: 12 }],
  ["empty", 936, "hand", { y: 0 }],
  ["empty", 2000, "hand", { y: 0 }],
  ["done", 300, "confetti-0", { x: 0, opacity: 0 }],
  ["done", 560 + 1100, "confetti-0", { x: -36, y: -96, rotate: -160, opacity: 1 }],
  ["done", 3800 + 788 + 1100, "confetti-19", { x: 162, y: -156, rotate: 322 }],
  ["done", 3500, "confetti-19", { x: 174.96, y: 138, rotate: 452, opacity: 0 }],
  ["receiving", 2000, "folder", { x: 150, y: 135, rotate: -10, scale: 0.72 }],
  ["receiving", 2400, "folder", { x: -380, rotate: -8 }],
  ["peeking", 3950, "peeker", { y: 185 }],
  [
    "small kite",
    1700,
    "string",
    { shape: "M291.0 144.6C240.0 188.0 160.0 260.0 94.0 350.0Q118.0 372.0 92.0 396.0" },
  ],
])("%s at %i ms: %s", (name, ms, part, pose) => {
  // Only the fields named in a row are compared, so a pose may hold more.
  expect(artworks[name].posesAt(ms)[part]).toMatchObject(near(pose));
});

test("the kite's string stays tied to the kite and to the hand", () => {
  // Runs through a little more than two tugs of 3400 ms.
  for (let ms = 0; ms < 7000; ms += 130) {
    const poses = kite.posesAt(ms);
    // The path starts with the kite's end, then has two control points and the hand's end. The
    // gaps in the pattern skip the four numbers of the control points.
    const [topX, topY, , , , , gripX, gripY] =
      poses["string"]!.shape!.match(/-?[\d.]+/g)!.map(Number);
    // 327 and 122.6 are where the string meets the resting kite. The path is written with one
    // decimal, so the pose is rounded in the same way before the two are compared.
    expect({ x: topX! - 327, y: topY! - 122.6 }).toEqual(
      near({ x: +poses["kite"]!.x!.toFixed(1), y: +poses["kite"]!.y!.toFixed(1) }),
    );
    // The hand moves only up and down, so x has to stay at its resting 94.
    expect({ x: gripX! - 94, y: gripY! - 334 }).toEqual(
      near({ x: 0, y: +poses["hand"]!.y!.toFixed(1) }),
    );
  }
});

/**
 * Collects part names from the layers, from the `data-part` attributes in their drawings and from
 * nested layers. A layer without a part adds undefined, which does not disturb the check below.
 */
const partsOf = (layers: Artwork["layers"]): (string | undefined)[] =>
  layers.flatMap(({ part, drawing = "", layers: inner = [] }) => [
    part,
    ...[...drawing.matchAll(/data-part="(.+?)"/g)].map((match) => match[1]),
    ...partsOf(inner),
  ]);

test.each(Object.entries(artworks))(
  "every motion of %s has its part in the drawing",
  (_, artwork) => {
    // The check runs one way: a part may stand still, but a pose without a part fails. The names
    // are read from the poses at 0 ms.
    expect(partsOf(artwork.layers)).toEqual(
      expect.arrayContaining(Object.keys(artwork.posesAt(0))),
    );
  },
);
