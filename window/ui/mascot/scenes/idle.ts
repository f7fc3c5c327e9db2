import { character } from "../character.ts";
import halo from "../drawings/halo.svg?raw";
import { loop, scene } from "../motion.ts";

/** The figure breathes in front of a pale ring. */
export const artwork = scene(
  [{ part: "halo", drawing: halo, box: [0, 65, 300, 300] }, character([50, 7, 200, 343])],
  {
    halo: { ...loop(3.4), scale: [1, 1.06, 1], opacity: [0.45, 1, 0.45], still: { opacity: 0.45 } },
    char: { ...loop(3.4), y: [0, -8, 0], scale: [1, 1.01, 1] },
    crest: {
      ...loop(3.4),
      times: [0, 0.26, 0.5, 0.76, 1],
      y: [0, 1.8, 0, -1.8, 0],
      scale: [1, 1.002, 1.004, 1.002, 1],
    },
  },
);
