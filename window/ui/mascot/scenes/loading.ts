import type { Layer } from "../artwork.ts";
import { loop, scene, type Motion } from "../motion.ts";
import { deskSet } from "../sets/desk.ts";

/** Each drop's size, the offset it flies to, and its delay in seconds. */
const LOADING_DROPS = [
  { width: 42, height: 42, x: 84, y: -118, delay: 0 },
  { width: 40, height: 44, x: 142, y: -96, delay: 0.03 },
  { width: 30, height: 30, x: 46, y: -112, delay: 0.06 },
  { width: 40, height: 44, x: 166, y: -78, delay: 0.14 },
  { width: 16, height: 16, x: 108, y: -120, delay: 0.17 },
  { width: 11, height: 11, x: 66, y: -116, delay: 0.2 },
];

const drops = LOADING_DROPS.map(({ width, height }, index): Layer => ({
  ...deskSet.drop,
  part: `drop-${index}`,
  box: [218, 86, width, height],
}));

const flights = LOADING_DROPS.map(({ x, y, delay }, index): [string, Motion] => [
  `drop-${index}`,
  {
    duration: 1.3,
    delay,
    ease: "out",
    opacity: [0, 1, 0],
    x: [0, x],
    y: [0, y],
    still: { opacity: 0 },
  },
]);

/** The figure types while drops fly off its head. */
export const artwork = scene([...drops, deskSet.figure, deskSet.laptop, deskSet.hand], {
  ...Object.fromEntries(flights),
  hand: { ...loop(0.3), y: [0, 15, 0] },
});
