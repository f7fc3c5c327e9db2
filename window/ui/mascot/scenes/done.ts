import type { Layer } from "../artwork.ts";
import { character, FEET } from "../character.ts";
import check from "../drawings/check.svg?raw";
import triangle from "../drawings/confetti.svg?raw";
import { scene, type Motion } from "../motion.ts";

/** Every motion of the scene comes again after this many seconds. */
const PERIOD = 3.8;
const burst = (duration: number) => ({ duration, pause: PERIOD - duration, ease: "out" as const });

const CONFETTI_COLORS = ["#63D9FF", "#8FB7FF", "#00ADE1", "#7CE6C9", "#F6B44B", "#FF7A90"];

/** Even pieces fly to the left and odd ones to the right, each pair farther than the one before. */
const CONFETTI_PIECES = Array.from({ length: 20 }, (_, index) => {
  const side = index % 2 ? 1 : -1;
  const row = Math.floor(index / 2);
  return {
    part: `confetti-${index}`,
    size: 12 + 2 * (index % 5),
    color: CONFETTI_COLORS[index % 6],
    x: side * (36 + 14 * row),
    y: -96 - 20 * (index % 4),
    fall: 120 + 18 * (index % 6),
    rotate: side * (160 + 18 * row),
  };
});

const confetti = CONFETTI_PIECES.map(({ part, size, color }): Layer => ({
  part,
  color,
  drawing: triangle,
  box: [150, -26, size, size],
}));

const flights = CONFETTI_PIECES.map(({ part, x, y, fall, rotate }, index): [string, Motion] => [
  part,
  {
    ...burst(2.2),
    delay: 0.56 + 0.012 * index,
    opacity: [0, 1, 1, 0],
    x: [0, x, 1.08 * x],
    y: [0, y, fall],
    rotate: [0, rotate, rotate + 130],
  },
]);

/** The figure hops, a check mark pops up and confetti bursts. */
export const artwork = scene(
  [
    ...confetti,
    character([50, 41, 200, 343]),
    { part: "badge", drawing: check, box: [186, 150, 78, 78], pivot: FEET },
  ],
  {
    ...Object.fromEntries(flights),
    char: { ...burst(0.42), y: [0, -8, 0], scaleX: [1, 0.96, 1], scaleY: [1, 1.06, 1] },
    crest: { ...burst(0.42), y: [0, 3, 0] },
    badge: {
      ...burst(0.72),
      ease: "backOut",
      opacity: [0, 1, 1],
      scale: [0.2, 1.08, 1],
      rotate: [-10, 2, 0],
    },
    check: { ...burst(0.78), drawn: [0, 1, 1] },
  },
);
