import type { Box, Layer } from "./artwork.ts";
import figure from "./drawings/figure.svg?raw";

export const FEET = "50% 100%";

const without = (part: string) =>
  figure.replace(new RegExp(`<g data-part="${part}">.*?</g>`, "s"), "");
const unnamed = (drawing: string) => drawing.replace(/ data-part="\w+"/, "");
const BODY = unnamed(without("crest"));
const CREST = unnamed(without("body"));

/** The figure, as the part `char`. Its crest is the layer `crest`, which can follow a little late. */
export function character(box: Box, crestPivot = "50% 60%"): Layer {
  const crest: Layer = {
    part: "crest",
    drawing: CREST,
    box: [0, 0, box[2], box[3]],
    pivot: crestPivot,
  };
  return { part: "char", drawing: BODY, box, pivot: FEET, layers: [crest] };
}
