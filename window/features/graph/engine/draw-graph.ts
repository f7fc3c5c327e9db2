import { measure } from "#window/canvas";
import { mixColor } from "./colours.ts";
import { focusFactor, isDeep, isOnScreen, placeBodies, type Frame } from "./frame.ts";
import type { Hits } from "./hits.ts";
import { batchLinks, drawLinks } from "./links.ts";
import { drawNodes } from "./nodes.ts";
import {
  LABEL_LINE_HEIGHT,
  placeNames,
  SUBTITLE_FONT,
  VIEW_MARGIN,
  type Name,
} from "./place-names.ts";

/** The share of the remaining way that a name fades in each frame as it begins or ceases to collide. */
const LABEL_EASE = 0.12;
/** The stroke behind every name. */
const HALO = { light: "#F7F8FA", dark: "#050A16" };

function fadeCollidingNames({ model }: Frame, names: Name[]): void {
  for (const body of model.bodies) body.gray = body.gray < 0.001 ? 0 : body.gray * (1 - LABEL_EASE);
  for (const { body, isDimmed } of names)
    if (isDimmed && body !== model.selected) body.gray += LABEL_EASE;
}

function drawNames(context: CanvasRenderingContext2D, frame: Frame, names: Name[]): void {
  const { palette, model } = frame;
  function write(text: string, x: number, y: number): void {
    context.strokeText(text, x, y);
    context.fillText(text, x, y);
  }
  context.textAlign = "center";
  context.lineJoin = "round";
  context.lineWidth = 3;
  context.strokeStyle = HALO[palette.mode];
  // The most important name comes last, on top.
  for (const { body, lines, font, x, y, subtitleY, topFade } of names.toReversed()) {
    const fade =
      focusFactor(frame, body) * (1 - (body.back ?? 0)) * (1 - 0.55 * body.gray) * topFade;
    context.globalAlpha = (isDeep(body) && body !== model.selected ? 0.8 : 1) * frame.dimAll * fade;
    context.font = font;
    context.fillStyle = mixColor(palette.text, palette.mute, body.gray);
    for (const [index, line] of lines.entries()) write(line, x, y + index * LABEL_LINE_HEIGHT);
    if (subtitleY === undefined) continue;
    context.font = `${SUBTITLE_FONT} ${palette.font}`;
    context.fillStyle = palette.mute;
    write(body.node.compositionLabel ?? "", x, subtitleY);
  }
}

/** Draws one frame: links, then nodes, then names. Returns what can be pointed at, and a way to count what was drawn. */
export function drawGraph(context: CanvasRenderingContext2D, frame: Frame) {
  const { bodies } = frame.model;
  placeBodies(frame);
  const batches = batchLinks(frame);
  const { names, dropped } = placeNames(frame, (font, text) => measure(context, font, text));
  fadeCollidingNames(frame, names);

  drawLinks(context, batches);
  drawNodes(context, frame);
  drawNames(context, frame, names);
  context.globalAlpha = 1;

  const hits: Hits | undefined = frame.dimAll > 0.5 ? { bodies, batches } : undefined;
  const statistics = () => ({
    onScreen: bodies.filter((body) => isOnScreen(frame, body, VIEW_MARGIN)).length,
    labels: names.length,
    dimmed: names.filter(({ isDimmed }) => isDimmed).length,
    dropped,
    medianR:
      Float64Array.from(bodies, ({ r }) => Math.max(2, r)).toSorted()[bodies.length >> 1] ?? 0,
  });
  return { hits, statistics };
}
