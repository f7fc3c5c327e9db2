import { character } from "../character.ts";
import agitation from "../drawings/agitation.svg?raw";
import warning from "../drawings/warning.svg?raw";
import { loop, scene } from "../motion.ts";

/** The figure rocks from side to side beside a blinking warning sign. */
export const artwork = scene(
  [
    { part: "alarm", drawing: warning, box: [210, 2, 120, 106] },
    { part: "alarm", drawing: agitation, box: [-58, -8, 416, 187] },
    character([62, 70, 176, 286]),
  ],
  {
    alarm: { ...loop(0.62), opacity: [0.2, 1, 0.2] },
    char: {
      ...loop(0.99),
      x: [-44, 44, -44],
      y: [0, -16, 0],
      rotate: [-11, 11, -11],
      scaleX: [1.04, 1, 1.04],
      scaleY: [0.9, 1, 0.9],
    },
    crest: { ...loop(0.99, 0.04), x: [0, 8, 0], rotate: [0, -7, 0] },
  },
);
