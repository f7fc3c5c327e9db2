import { loop, scene } from "../motion.ts";
import { dizzySet } from "../sets/dizzy.ts";

/** The figure sways, dazed. */
export const artwork = scene(dizzySet(), {
  char: { ...loop(1.4), rotate: [-1.4, 1.4, -1.4] },
  crest: { ...loop(1.4), rotate: [-0.7, 0.7, -0.7] },
  xeyes: { ...loop(0.48), scale: [1, 1.08, 1] },
  spiral: { duration: 3.6, ease: "linear", rotate: [0, 360] },
});
