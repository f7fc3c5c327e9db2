import { loop, scene } from "../motion.ts";
import { kiteSet } from "../sets/kite.ts";

/** The string from the kite through the hand to its slack end: at rest, pulled, and back. */
const KITE_STRING_D = [
  "M327 122.6C252 164 168 238 94 334Q106 366 88 396",
  "M291 144.6C240 188 160 260 94 350Q118 372 92 396",
  "M327 122.6C264 156 182 230 94 334Q104 364 88 396",
];

/** A hand beside the figure flies a kite and tugs its string. */
export const artwork = scene(kiteSet(0.5), {
  string: { ...loop(3.4), shape: KITE_STRING_D },
  kite: { ...loop(3.4), x: [0, -36, -8, 0], y: [0, 22, 5, 0], rotate: [0, -5, 4, 0] },
  hand: { duration: 0.62, pause: 2.78, ease: "out", y: [0, 16, 0] },
});
