import type { Layer } from "../artwork.ts";
import { character } from "../character.ts";
import dizzy from "../drawings/dizzy.svg?raw";

/** The figure under two crosses (`xeyes`) and a `spiral`. */
export const dizzySet = (crestPivot?: string): Layer[] => [
  character([52, 50, 196, 336], crestPivot),
  { drawing: dizzy, box: [186, 14, 94, 88] },
];
