import type { Layer } from "../artwork.ts";
import { character } from "../character.ts";
import hand from "../drawings/hand.svg?raw";
import kite from "../drawings/kite.svg?raw";
import string from "../drawings/string.svg?raw";

/** The figure flies a kite. The kite turns about the crossing of its spars, where the string is tied. */
export const kiteSet = (stringOpacity: number): Layer[] => [
  { drawing: string, box: [0, 0, 460, 560], opacity: stringOpacity },
  character([132, 203, 196, 333]),
  { part: "kite", drawing: kite, box: [240, 60, 240, 196], pivot: "87px 62.6px" },
  { part: "hand", drawing: hand, box: [70, 332, 48, 42] },
];
