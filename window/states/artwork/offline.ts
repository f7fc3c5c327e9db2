/*
 * Poses the dizzy figure from the elapsed ms alone: the spiral turns by 0.1 per ms, so it stands
 * at 90 after 900 ms.
 */
import { dizzySet, type Artwork } from "#window/ui";

export const artwork: Artwork = {
  layers: dizzySet("50% 70%"),
  posesAt(t) {
    const sway = 1.4 * Math.sin(t / 700);
    return {
      spiral: { rotate: 0.1 * t },
      xeyes: { scale: 1 + 0.08 * Math.sin(t / 240) },
      char: { rotate: sway },
      crest: { rotate: sway / 2 },
    };
  },
};
