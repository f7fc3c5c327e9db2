import { loop, scene } from "../motion.ts";
import { cartonSet } from "../sets/carton.ts";

/** The figure sighs and pats an empty carton twice. */
export const artwork = scene(cartonSet, {
  char: { ...loop(2.6), scaleY: [1, 0.965, 1] },
  crest: { ...loop(2.6), y: [0, 4, 0] },
  hand: { ...loop(2.6), times: [0, 0.3, 0.36, 0.44, 0.5, 0.56], y: [0, 12, 0, 0, 12, 0] },
});
