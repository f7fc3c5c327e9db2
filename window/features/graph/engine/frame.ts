import type { Box, CanvasPalette } from "#window/canvas";
import type { Vector } from "../layout/directions.ts";
import type { Body, GalaxyModel } from "./galaxy-model.ts";
import { LVR } from "./items.ts";
import type { Projected } from "./projection.ts";

/** A node that is drawn with at least this radius, in pixels, always competes for a name. */
export const LARGE_RADIUS = 8;
/** The share of the remaining way that a name fades in each frame as it goes to the back or returns. */
const BACK_EASE = 0.08;
/** Up to this many nodes, no name counts as being at the back. */
const FEW_NODES = 18;

/** One moment of the scene, and how it is to be shown. */
export interface Frame {
  model: GalaxyModel;
  project: (point: Vector, out: Projected) => Projected;
  now: number;
  width: number;
  height: number;
  zoom: number;
  palette: CanvasPalette;
  /** Multiplies every alpha. */
  dimAll: number;
  noLabels: boolean;
  nodeScale: number;
  labelBudget: number;
  selectedEdgeId?: string | undefined;
  /** The keys of links to emphasise. */
  highlight?: ReadonlySet<string> | undefined;
  /** Where the legend lies over the canvas: no name stands there. */
  reserved?: Box | undefined;
}

/** Level 2 and deeper: members, not topics. */
export const isDeep = ({ node }: Body) => node.lv >= 2;

/** With a selection, all that is not near it fades. */
export const focusFactor = ({ model }: Frame, body: Body) =>
  model.selected && !body.isNear ? 0.15 : 1;

export const isOnScreen = ({ width, height }: Frame, { x, y }: Body, margin: number) =>
  x >= -margin && x <= width + margin && y >= -margin && y <= height + margin;

/** Projects every node, sorts them from far to near, and fades the small names of the far side. */
export function placeBodies({ model: { bodies }, project, zoom, nodeScale }: Frame): void {
  // Distances grow with the zoom, radii only with its square root.
  const scale = nodeScale * Math.sqrt(zoom);
  for (const body of bodies) {
    const { radius, lv, leaf } = body.node;
    project(body.at, body);
    body.r = (radius ?? LVR[lv]!) * scale * (leaf ? 0.8 : 1) * body.k;
  }
  bodies.sort((a, b) => a.z - b.z);
  const farthest = bodies[0]?.z ?? 0;
  const span = (bodies.at(-1)?.z ?? 0) - farthest;
  for (const body of bodies) {
    body.depth = span > 1 ? (body.z - farthest) / span : 1;
    body.isAtBack =
      bodies.length > FEW_NODES &&
      isDeep(body) &&
      body.depth < 0.5 &&
      !body.isNear &&
      body.r < LARGE_RADIUS;
    const target = body.isAtBack ? 1 : 0;
    body.back = body.back === undefined ? target : body.back + (target - body.back) * BACK_EASE;
  }
}
