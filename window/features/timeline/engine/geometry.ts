import { clamp, type Point } from "#window/canvas";
import type { TimelinePoint } from "../points.ts";

/** The room that labels leave at the canvas's left and right edge, in pixels. */
export const EDGE_MARGIN = 18;
/** The least radius within which something can be clicked, in pixels. */
const MIN_HIT_RADIUS = 14;
/** Up to this count a point grows with the count's square root; beyond it, with its logarithm. */
const FULL_COUNT = 36;
/** The eye's distance from the axis, in pixels. */
const EYE = 560;

export interface Disc extends Point {
  r: number;
}

/** The free edge on both sides of the axis. */
export const axisPad = (width: number) => Math.min(250, 0.225 * width);

/** Fewer than five points spread over the whole axis, and a single one stands at its left end. */
export function pointX(index: number, count: number, width: number): number {
  const pad = axisPad(width);
  return pad + ((width - 2 * pad) * index) / Math.max(count - 1, 1);
}

export function timePointRadius({ count, nodeCount }: Pick<TimelinePoint, "count" | "nodeCount">) {
  if (!nodeCount) return count ? 2.5 : 1.5;
  const beyond = count > FULL_COUNT ? 3 * Math.log2(count / FULL_COUNT) : 0;
  return 3.4 + 2.9 * Math.sqrt(Math.min(count, FULL_COUNT)) + beyond;
}

export interface OrbitPlace extends Point {
  /** The scale by perspective. */
  k: number;
  /** 0 at the far end of the orbit, 1 at the near end. */
  depth: number;
  isRight: boolean;
}

/** A place on an orbit, whose long axis runs from the lower left to the upper right. */
export function orbitPlace(centre: Point, radius: number, phase: number): OrbitPlace {
  const [ry, rz] = [Math.cos(phase) * radius, Math.sin(phase) * radius];
  const k = clamp(EYE / (EYE - rz), 0.66, 1.34);
  return {
    x: centre.x + (0.34 * rz + ry) * Math.SQRT1_2 * k,
    y: centre.y + (0.34 * rz - ry) * Math.SQRT1_2 * k,
    k,
    depth: (rz + radius) / (2 * radius),
    isRight: rz >= 0,
  };
}

/** Of the circles under a point, the one whose centre is nearest; of two as near, the first. */
export function hitAt<Hit extends Disc>(hits: Hit[], { x, y }: Point): Hit | undefined {
  const distance = (hit: Hit) => Math.hypot(hit.x - x, hit.y - y);
  return hits
    .filter((hit) => distance(hit) < Math.max(hit.r, MIN_HIT_RADIUS))
    .toSorted((a, b) => distance(a) - distance(b))[0];
}
