import type { Vector } from "../layout/directions.ts";

/** The galaxy is stretched to suit a window that is wider than high. */
export const PROJECTION_X = 1.38;
export const PROJECTION_Y = 0.97;
/** The viewer's distance from the origin, in layout units. */
const DISTANCE = 900;

/** In radians: `x` is the pitch and `y` the yaw. */
export interface Rotation {
  x: number;
  y: number;
}

/** A point on the canvas. A larger `z` is nearer; `k` is how much the perspective enlarges it. */
export interface Projected {
  x: number;
  y: number;
  z: number;
  k: number;
}

/** Limited, so that a point at or behind the viewer stays on its side of the picture. */
export const perspective = (z: number) => DISTANCE / Math.max(DISTANCE / 4, DISTANCE - z);

/** The projection of one frame. It writes into `out`, as it is called for thousands of nodes. */
export function projector(rotation: Rotation, cx: number, cy: number, scale: number) {
  const [sinYaw, cosYaw] = [Math.sin(rotation.y), Math.cos(rotation.y)];
  const [sinPitch, cosPitch] = [Math.sin(rotation.x), Math.cos(rotation.x)];
  return (point: Vector, out: Projected): Projected => {
    const ahead = point[2] * cosYaw - point[0] * sinYaw;
    out.z = point[1] * sinPitch + ahead * cosPitch;
    out.k = perspective(out.z);
    out.x = cx + (point[0] * cosYaw + point[2] * sinYaw) * out.k * scale * PROJECTION_X;
    out.y = cy + (point[1] * cosPitch - ahead * sinPitch) * out.k * scale * PROJECTION_Y;
    return out;
  };
}
