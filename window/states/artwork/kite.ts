import { kiteSet, type Artwork, type Poses } from "#window/ui";

type Point = readonly [x: number, y: number];

/** The length of one tug cycle, in ms. */
const TUG = 3400;
/** Where the string is tied to the resting kite, and where the resting hand holds it. */
const [ATTACH_X, ATTACH_Y] = [327, 122.6];
const [GRIP_X, GRIP_Y] = [94, 334];

/** Points along a tail's stem at rest, from its root to its tip. */
const S_BASE: Point[] = [
  [4.5, 47.4],
  [46, 12.3],
  [83.5, 4.9],
  [116.5, 17.4],
  [151.9, 57.2],
  [172.4, 100.3],
  [220.5, 135.4],
  [261.8, 135.9],
  [289.2, 117],
  [314.6, 110.7],
];
const STEM_N = S_BASE.length - 1;
/** The stem's normal at each of those points. */
const S_PERP = S_BASE.map((_, index) =>
  normal(S_BASE[Math.max(0, index - 1)]!, S_BASE[Math.min(STEM_N, index + 1)]!),
);
/** The points that carry the four leaves. */
const LEAF_TARGET_IDX = [2, 4, 6, 8];
/** The wave along the stem: its time divisor in ms, its phase from root to tip, and its amplitude. */
const [SF, SW, AMP] = [640, 2.6, 16];

function normal([fromX, fromY]: Point, [toX, toY]: Point): Point {
  const length = Math.hypot(toX - fromX, toY - fromY) || 1;
  return [(fromY - toY) / length, (toX - fromX) / length];
}

const easeOut = (x: number) => 1 - (1 - Math.min(1, Math.max(0, x))) ** 3;
const written = (...points: Point[]) =>
  points
    .flat()
    .map((value) => value.toFixed(1))
    .join(" ");

/** Rises from 0 to 1 until `peak` ms into each tug, and is back at 0 by `end`. */
function jerk(t: number, peak: number, end: number): number {
  const time = t % TUG;
  return time < peak ? easeOut(time / peak) : 1 - easeOut((time - peak) / (end - peak));
}

function tail(key: string, t: number, phase: number): Poses {
  const shifts = S_PERP.map(([x, y], index): Point => {
    const along = index / STEM_N;
    const shift = AMP * Math.min(1, along / 0.2) * Math.sin(t / SF - SW * along + phase);
    return [shift * x, shift * y];
  });
  const points = S_BASE.map(([x, y], index): Point => [
    x + shifts[index]![0],
    y + shifts[index]![1],
  ]);
  const curves = points.slice(1, -1).map((point, index) => {
    const next = points[index + 2]!;
    return `Q${written(point, [(point[0] + next[0]) / 2, (point[1] + next[1]) / 2])}`;
  });
  const poses: Poses = {
    [`stem-${key}`]: {
      shape: `M${written(points[0]!)}${curves.join("")}L${written(points[STEM_N]!)}`,
    },
  };
  for (const [leaf, index] of LEAF_TARGET_IDX.entries()) {
    const [x, y] = shifts[index]!;
    poses[`leaf-${key}-${leaf + 1}`] = { x, y, rotate: 8 * Math.sin(t / 320 - 0.7 * leaf + phase) };
  }
  return poses;
}

/** The string bows in the wind between kite and hand, and its slack end swings below the hand. */
function stringShape(t: number, top: Point, handDrop: number): string {
  const grip: Point = [GRIP_X, GRIP_Y + handDrop];
  const [sideX, sideY] = normal(grip, top);
  const wind = 18 * Math.sin(t / 520) + 8 * Math.sin(t / 270);
  const control = (along: number, sag: number, tug: number): Point => [
    grip[0] + along * (top[0] - grip[0]) + sag * sideX,
    grip[1] + along * (top[1] - grip[1]) + sag * sideY + tug * handDrop,
  ];
  const line = written(
    control(0.33, 34 + 0.5 * wind, 0.8),
    control(0.66, 24 + 0.4 * wind, 0.4),
    grip,
  );
  const slack = written([106, grip[1] + 34], [88 + 4 * Math.sin(t / 700), grip[1] + 62]);
  return `M${written(top)}C${line}Q${slack}`;
}

function posesAt(t: number): Poses {
  const handDrop = 16 * jerk(t, 150, 620);
  const pull = jerk(t, 200, 3000);
  const x = -36 * pull + 5 * Math.sin(t / 2200);
  const y = 22 * pull;
  return {
    hand: { y: handDrop },
    kite: { x, y, rotate: 4 * Math.sin(t / 1700) - 5 * pull },
    string: { shape: stringShape(t, [ATTACH_X + x, ATTACH_Y + y], handDrop) },
    ...tail("a", t, 0),
    ...tail("b", t, 1.8),
  };
}

export const artwork: Artwork = { layers: kiteSet(0.7), posesAt };
