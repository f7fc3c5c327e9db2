// From map units to the pixels of the drawing, whose centre is 0, 0.
import { clamp, type Point } from "#window/canvas";
import { MAP_RADIUS, type RelationPoint } from "./places.ts";

export const CIRCLE_SCALE = 0.92;
/** Below this many pixels to a map unit the circles shrink with the map, but to no less than a share of their size. */
const FULL_SIZE_FIT = 0.7;
const LEAST_MARK_SCALE = 0.5;

export interface Camera extends Point {
  zoom: number;
}

export interface Size {
  width: number;
  height: number;
}

export const HOME: Camera = { zoom: 1, x: 0, y: 0 };

/** What lies under `fixed` stays there; without it, the camera keeps its offset. */
export function zoomed(camera: Camera, factor: number, fixed: Point = camera): Camera {
  const zoom = clamp(camera.zoom * factor, 0.65, 2.5);
  const ratio = zoom / camera.zoom;
  return {
    zoom,
    x: fixed.x - (fixed.x - camera.x) * ratio,
    y: fixed.y - (fixed.y - camera.y) * ratio,
  };
}

/** Where the user stands, how many pixels a map unit has, how much the circles have shrunk, and the points as they are drawn. */
export function project(points: RelationPoint[], { width, height }: Size, camera: Camera) {
  const hasUndated = points.some(({ band }) => band === "unknown");
  const origin = { x: Math.min(10, 0.015 * width), y: hasUndated ? -8 : 6 };
  const extentY = Math.max(300, ...points.map(({ y }) => Math.abs(y)));
  const fit = Math.min(
    (width - 40) / (2 * MAP_RADIUS),
    (height / 2 - 15 - Math.abs(origin.y)) / extentY,
  );
  const scale = Math.max(0.05, fit) * CIRCLE_SCALE * camera.zoom;
  const markScale = clamp((fit * camera.zoom) / FULL_SIZE_FIT, LEAST_MARK_SCALE, 1);
  const self = { x: origin.x * camera.zoom + camera.x, y: origin.y * camera.zoom + camera.y };
  const drawn = points.map((point) => ({
    ...point,
    x: self.x + point.x * scale,
    y: self.y + point.y * scale,
    r: point.r * Math.sqrt(camera.zoom) * CIRCLE_SCALE * markScale,
  }));
  return { self, scale, markScale, hasUndated, drawn };
}

export type Projection = ReturnType<typeof project>;
