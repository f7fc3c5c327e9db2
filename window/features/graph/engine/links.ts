import type { Theme } from "#window/lib";
import { focusFactor, isDeep, type Frame } from "./frame.ts";
import { revealFactor, type Body } from "./galaxy-model.ts";
import type { EngineLink } from "./items.ts";

/** Alphas are rounded to this many steps, so that few strokes draw all links. */
const LINK_ALPHA_STEPS = 6;
/** An arrowhead's length along the link, and half its width, in pixels. */
const ARROW_LENGTH = 6.5 * Math.cos(0.42);
const ARROW_HALF_WIDTH = 6.5 * Math.sin(0.42);

const grey = (dark: string, light = dark): Record<Theme, string> => ({ dark, light });
const STYLES = {
  tree: { colors: grey("#9AA3B0"), alpha: 0.32, focusAlpha: 0.7, dash: [], directed: false },
  ref: { colors: grey("#9AA3B0"), alpha: 0.28, focusAlpha: 0.95, dash: [], directed: true },
  neg: {
    colors: grey("#6B7280", "#C4CAD3"),
    alpha: 0.28,
    focusAlpha: 0.95,
    dash: [],
    directed: true,
  },
  disc: { colors: grey("#8A93A0"), alpha: 0.2, focusAlpha: 0.75, dash: [4, 4], directed: false },
};

function linkAppearance({ kind, directed, negative }: EngineLink) {
  if (kind === "discovery" || kind === "attention") return STYLES.disc;
  if (!directed) return STYLES.tree;
  return negative ? STYLES.neg : STYLES.ref;
}

/** The drawn piece of a link, between the rims of its two nodes. */
export interface Segment {
  edgeId: string | undefined;
  x: number;
  y: number;
  endX: number;
  endY: number;
  hasArrow: boolean;
}

/** Segments that look alike. */
export interface Batch {
  color: string;
  alpha: number;
  width: number;
  dash: number[];
  segments: Segment[];
}

function segmentOf(
  source: Body,
  target: Body,
  directed: boolean,
  edgeId: string | undefined,
): Segment | null {
  const length = Math.hypot(target.x - source.x, target.y - source.y);
  const start = Math.max(2, source.r) + 2;
  const end = length - Math.max(2, target.r) - (directed ? 4 : 2);
  if (end <= start) return null;
  const [x, y] = [(target.x - source.x) / length, (target.y - source.y) / length];
  return {
    edgeId,
    x: source.x + x * start,
    y: source.y + y * start,
    endX: source.x + x * end,
    endY: source.y + y * end,
    hasArrow: directed && end - start > 12,
  };
}

/** The links of a frame: the skeleton among the topics, and whatever is in focus. */
export function batchLinks(frame: Frame): Batch[] {
  const { model, palette, selectedEdgeId, highlight } = frame;
  const batches = new Map<string, Batch>();
  for (const strand of model.strands) {
    const { link, source, target } = strand;
    const isLit = highlight?.has(strand.key);
    const isInFocus =
      strand.isInFocus || isLit || (selectedEdgeId !== undefined && link.edgeId === selectedEdgeId);
    if (!isInFocus && (isDeep(source) || isDeep(target))) continue;

    const focus = Math.min(focusFactor(frame, source), focusFactor(frame, target));
    const fade = isInFocus ? 1 : focus * (0.45 + 0.55 * Math.min(source.depth, target.depth));
    const step = Math.round(fade * revealFactor(strand, frame.now) * LINK_ALPHA_STEPS);
    const style = linkAppearance(link);
    const segment = step && segmentOf(source, target, style.directed, link.edgeId);
    if (!segment) continue;

    const color = isLit ? palette.info : style.colors[palette.mode];
    const alpha =
      ((isInFocus ? style.focusAlpha : style.alpha) * frame.dimAll * step) / LINK_ALPHA_STEPS;
    const width = isInFocus ? 1 : 0.9;
    const key = `${color}|${alpha}|${width}|${style.dash.length}`;
    const batch = batches.get(key) ?? { color, alpha, width, dash: style.dash, segments: [] };
    batches.set(key, batch);
    batch.segments.push(segment);
  }
  return [...batches.values()];
}

export function drawLinks(context: CanvasRenderingContext2D, batches: Batch[]): void {
  for (const { color, alpha, width, dash, segments } of batches) {
    const [lines, arrows] = [new Path2D(), new Path2D()];
    for (const { x, y, endX, endY, hasArrow } of segments) {
      const length = Math.hypot(endX - x, endY - y);
      const [alongX, alongY] = [(endX - x) / length, (endY - y) / length];
      const short = hasArrow ? ARROW_LENGTH * 0.9 : 0;
      lines.moveTo(x, y);
      lines.lineTo(endX - alongX * short, endY - alongY * short);
      if (!hasArrow) continue;
      const [baseX, baseY] = [endX - alongX * ARROW_LENGTH, endY - alongY * ARROW_LENGTH];
      arrows.moveTo(endX, endY);
      arrows.lineTo(baseX - alongY * ARROW_HALF_WIDTH, baseY + alongX * ARROW_HALF_WIDTH);
      arrows.lineTo(baseX + alongY * ARROW_HALF_WIDTH, baseY - alongX * ARROW_HALF_WIDTH);
    }
    context.globalAlpha = alpha;
    context.strokeStyle = context.fillStyle = color;
    context.lineWidth = width;
    context.setLineDash(dash);
    context.stroke(lines);
    context.fill(arrows);
  }
  context.setLineDash([]);
}
