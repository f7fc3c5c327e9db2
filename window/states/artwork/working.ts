import { deskSet, type Artwork, type Poses } from "#window/ui";

/** The periods of one tap on the keys and of one burst of sweat, in ms. */
const TAP = 300;
const SWEAT = 1300;
/** How fast a drop is pulled down, in px per second squared. */
const GRAVITY = 55;
/** The seconds in which a drop fades in. */
const FADE_IN = 0.05;

const { drop, paleDrop, droplet } = deskSet;
/** Start speeds in px per second, life in seconds, and the offset of the drop's cycle in ms. */
const DROP_CFG = [
  { look: drop, box: [222, 86, 42, 42], vx: 84, vy: -118, life: 1.25, off: 0 },
  { look: paleDrop, box: [226, 82, 40, 44], vx: 142, vy: -96, life: 1.2, off: 0 },
  { look: drop, box: [218, 92, 30, 30], vx: 46, vy: -112, life: 1.15, off: 0 },
  { look: paleDrop, box: [224, 88, 40, 44], vx: 166, vy: -78, life: 1.25, off: 140 },
  { look: droplet, box: [228, 84, 16, 16], vx: 108, vy: -120, life: 1.12, off: 140 },
  { look: droplet, box: [220, 90, 11, 11], vx: 66, vy: -116, life: 1.1, off: 140 },
] as const;

export const artwork: Artwork = {
  layers: [
    ...DROP_CFG.map(({ look, box }, index) => ({ ...look, box, part: `drop-${index}` })),
    deskSet.figure,
    deskSet.hand,
    deskSet.laptop,
  ],
  posesAt(t) {
    const poses: Poses = { hand: { y: 15 * Math.sin((Math.PI * (t % TAP)) / TAP) } };
    for (const [index, { vx, vy, life, off }] of DROP_CFG.entries()) {
      const age = ((t - off + SWEAT) % SWEAT) / 1000;
      poses[`drop-${index}`] = {
        x: vx * age,
        y: vy * age + (GRAVITY * age ** 2) / 2,
        opacity: Math.max(0, 1 - age / life) * Math.min(1, age / FADE_IN),
      };
    }
    return poses;
  },
};
