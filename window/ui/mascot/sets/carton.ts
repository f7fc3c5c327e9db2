import type { Layer } from "../artwork.ts";
import { character, FEET } from "../character.ts";
import carton from "../drawings/carton.svg?raw";
import hand from "../drawings/hand.svg?raw";
import risingWisp from "../drawings/wisp-rising.svg?raw";
import trailingWisp from "../drawings/wisp-trailing.svg?raw";

/** The figure beside an empty carton, its hand on a flap. */
export const cartonSet: Layer[] = [
  character([14, 85, 184, 317]),
  { drawing: carton, box: [160, 224, 224, 196] },
  { drawing: risingWisp, box: [300, 260, 42, 50], opacity: 0.85 },
  { drawing: trailingWisp, box: [236, 328, 62, 36], opacity: 0.85 },
  { part: "hand", drawing: hand, box: [178, 218, 46, 40], pivot: FEET },
];
