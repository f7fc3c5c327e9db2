import type { Layer } from "../artwork.ts";
import { character, FEET } from "../character.ts";
import drop from "../drawings/drop.svg?raw";
import droplet from "../drawings/droplet.svg?raw";
import hand from "../drawings/hand.svg?raw";
import laptop from "../drawings/laptop.svg?raw";

/** The figure at work, and the looks of the sweat that flies off its head. */
export const deskSet = {
  figure: character([63, 32, 214, 364]),
  laptop: { drawing: laptop, box: [-44, 169, 244, 141] } satisfies Layer,
  hand: { part: "hand", drawing: hand, box: [30, 194, 42, 30], pivot: FEET } satisfies Layer,
  drop: { drawing: drop, color: "#9FE3F5" },
  paleDrop: { drawing: drop, color: "#C4EEF9" },
  droplet: { drawing: droplet },
};
