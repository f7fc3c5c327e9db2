/*
 * Shows the figure rising and ducking by sliding one nested layer past the lower edge of a
 * clipping box. The glint runs on the same 4 s cycle, crossing between 0.4 and 0.7, while the
 * figure is up from 0.34 to 0.86.
 */
import type { Box, Layer } from "../artwork.ts";
import { character } from "../character.ts";
import floor from "../drawings/floor.svg?raw";
import glasses from "../drawings/glasses.svg?raw";
import glint from "../drawings/glint.svg?raw";
import { loop, scene } from "../motion.ts";

/**
 * Measured from the peeker's corner. It also clips the glint, which starts and ends outside its
 * 112 px width.
 */
const FACE: Box = [44, 96, 112, 50];

/**
 * Lowered by 185, its top is at 118 + 185 = 303, below the clip's edge at 300.
 */
const peeker: Layer = {
  part: "peeker",
  box: [80, 118, 200, 343],
  layers: [
    character([0, 0, 200, 343]),
    { drawing: glasses, box: FACE },
    { box: FACE, clips: true, layers: [{ part: "glint", drawing: glint, box: [0, -10, 26, 70] }] },
  ],
};

/** The figure, in glasses, rises from behind the floor and ducks again. */
export const artwork = scene(
  [
    { box: [0, 0, 360, 300], clips: true, layers: [peeker] },
    { drawing: floor, box: [20, 296, 320, 8] },
  ],
  {
    peeker: {
      duration: 4,
      times: [0, 0.18, 0.34, 0.86, 0.98, 1],
      ease: ["backOut", "inOut", "inOut", "in", "linear"],
      y: [185, 0, 2, 0, 185, 185],
    },
    glint: {
      ...loop(4),
      times: [0, 0.4, 0.57, 0.7],
      x: [-40, -40, 150, 150],
      opacity: [0, 0, 1, 0],
      still: { opacity: 0 },
    },
  },
);
