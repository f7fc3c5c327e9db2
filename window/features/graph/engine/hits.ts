import { clamp, type Point } from "#window/canvas";
import type { Body } from "./galaxy-model.ts";
import type { Batch, Segment } from "./links.ts";

/** The least radius in which a node is hit, and the distance at which a link is, in pixels. */
const NODE_REACH = 14;
const LINK_REACH = 6;

/** What the last frame drew; the nodes from far to near. */
export interface Hits {
  bodies: Body[];
  batches: Batch[];
}

/** A node with its centre, or an edge with the start of its line. */
export interface Hit extends Point {
  type: "node" | "edge";
  id: string;
}

function distanceTo({ x, y, endX, endY }: Segment, point: Point): number {
  const [dx, dy] = [endX - x, endY - y];
  const along = clamp(
    ((point.x - x) * dx + (point.y - y) * dy) / Math.max(1, dx * dx + dy * dy),
    0,
    1,
  );
  return Math.hypot(x + along * dx - point.x, y + along * dy - point.y);
}

/** What lies under a point. Nodes come before links, and of two nodes the one drawn on top wins. */
export function hitAt({ bodies, batches }: Hits, point: Point): Hit | null {
  const body = bodies.findLast(
    ({ x, y, r }) => Math.hypot(x - point.x, y - point.y) < Math.max(r, NODE_REACH),
  );
  if (body) return { type: "node", id: body.node.id, x: body.x, y: body.y };
  const segment = batches
    .flatMap(({ segments }) => segments)
    .find((drawn) => drawn.edgeId && distanceTo(drawn, point) <= LINK_REACH);
  return segment?.edgeId ? { type: "edge", id: segment.edgeId, x: segment.x, y: segment.y } : null;
}
