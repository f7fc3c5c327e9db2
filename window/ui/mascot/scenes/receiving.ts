/*
 * Plays a catch and a hand-over as separate motions that keep step because all of them share one
 * 2.4 s cycle. The folder lands at 0.3, and from 0.62 to 0.78 folder and hand both move 150 px
 * right. The trails are a layer of the folder, so they travel with it.
 */
import { character, FEET } from "../character.ts";
import folder from "../drawings/folder.svg?raw";
import hand from "../drawings/hand.svg?raw";
import trails from "../drawings/trails.svg?raw";
import { loop, scene } from "../motion.ts";

/**
 * Each keyframe list needs as many entries as the times given here.
 */
const at = (...times: number[]) => ({ ...loop(2.4), times });
/**
 * The tilt peaks at 0.3, or 0.72 s, just as the folder arrives.
 */
const lean = at(0, 0.18, 0.3, 0.42, 1);

/** A folder flies in; a hand catches it and carries it onto the figure. */
export const artwork = scene(
  [
    character([198, 85, 184, 317]),
    {
      part: "folder",
      drawing: folder,
      box: [84, 159, 132, 117],
      layers: [{ part: "trails", drawing: trails, box: [-80, 30, 84, 56] }],
    },
    { part: "hand", drawing: hand, box: [138, 260, 39, 28], pivot: FEET },
  ],
  {
    folder: {
      ...at(0, 0.3, 0.62, 0.78, 1),
      x: [-380, 0, 0, 150, 150],
      y: [0, 0, 0, 135, 135],
      rotate: [-8, 0, 0, -10, -10],
      scale: [1, 1, 1, 0.72, 0.72],
    },
    trails: {
      ...at(0, 0.08, 0.28, 0.34, 1),
      opacity: [0, 0.9, 0.9, 0, 0],
      still: { opacity: 0.9 },
    },
    char: { ...lean, rotate: [0, 0, 2.6, 0, 0] },
    crest: { ...lean, rotate: [0, 0, 1.3, 0, 0] },
    hand: {
      ...at(0, 0.1, 0.62, 0.78, 1),
      x: [0, 0, 0, 150, 150],
      y: [22, 0, 0, 94, 94],
      opacity: [0, 1, 1, 1, 1],
    },
  },
);
