import { cartonSet, type Artwork } from "#window/ui";

/** The period of the whole motion, in ms. */
const LOOP = 2600;
/** When the hand pats the box, in ms into the period. */
const PAT = [700, 1150];

/** Swells from 0 to 1 and back between `start` and `start + length`. */
function swell(t: number, start: number, length: number): number {
  return t > start && t < start + length ? Math.sin((Math.PI * (t - start)) / length) : 0;
}

export const artwork: Artwork = {
  layers: cartonSet,
  posesAt(elapsed) {
    const t = elapsed % LOOP;
    const squash = 0.035 * swell(t, 0, 460);
    return {
      char: { scaleY: 1 - squash },
      crest: { y: 60 * squash },
      hand: { y: 12 * Math.max(...PAT.map((pat) => swell(t, pat - 120, 300))) },
    };
  },
};
