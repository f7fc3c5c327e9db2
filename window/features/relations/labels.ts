import { overlap, type Point } from "#window/canvas";
import type { Projection } from "./camera.ts";
import type { Focus, RelationPoint } from "./places.ts";

/** The most labels on the map. */
const LABEL_BUDGET = 18;
/** The widest label, in pixels: twelve Chinese characters. */
const MAX_WIDTH = 132;
/** The distance from a circle's lower edge to its label's baseline, in pixels. */
const LABEL_DROP = 13;
/** The width of the glow around the selected circle, in pixels. */
const GLOW = 6;
/** The directions in which the rings' labels may stand, in radians: best towards the upper left. */
const RING_LABEL_ANGLES = [-2.2, -2, -1.8, -1.57, -1.35, -1.15, -0.95, -2.4, -0.75];
export const RING_LABEL_WIDTH = 76;

/** The distances from a label's baseline to its upper and lower edge, in pixels. */
const ASCENT = 10;
const DESCENT = 4;

/** What a name keeps clear of, besides circles and other names. */
interface Surroundings {
  labels?: LabelBox[];
  /** From the selected entity to those related to it. */
  lines?: { from: Point; to: Point }[];
  mapWidth?: number;
}

/** A label's centre, baseline and width. */
export interface LabelBox {
  x: number;
  y: number;
  w: number;
}

/** An entity's name, with its anchor and baseline measured from the circle's centre. */
export interface Label {
  text: string;
  dx: number;
  dy: number;
  anchor: "start" | "middle" | "end";
}

/** Where a label may stand at a circle of this radius, the best place first. */
const PLACES: ((r: number) => Omit<Label, "text">)[] = [
  (r) => ({ dx: 0, dy: r + LABEL_DROP, anchor: "middle" }),
  (r) => ({ dx: r + 5, dy: 4, anchor: "start" }),
  (r) => ({ dx: -r - 5, dy: 4, anchor: "end" }),
  (r) => ({ dx: 0, dy: -r - 6, anchor: "middle" }),
  // Flush with the circle's far side: for the map's edges, and beside lines.
  (r) => ({ dx: r, dy: r + LABEL_DROP, anchor: "end" }),
  (r) => ({ dx: -r, dy: r + LABEL_DROP, anchor: "start" }),
  (r) => ({ dx: r, dy: -r - 6, anchor: "end" }),
  (r) => ({ dx: -r, dy: -r - 6, anchor: "start" }),
];

/** In pixels. Chinese characters are as wide as the type is high, most Latin letters two thirds of that. */
function characterWidth(character: string): number {
  if (character >= "\u2e80") return 11;
  return " .,'fijlt".includes(character) ? 4 : 7;
}

const widthOf = (text: string) =>
  Array.from(text).reduce((sum, character) => sum + characterWidth(character), 0);

function shortName(name: string): string {
  if (widthOf(name) <= MAX_WIDTH) return name;
  let kept = "";
  for (const character of name) {
    if (widthOf(`${kept}${character}…`) > MAX_WIDTH) break;
    kept += character;
  }
  return `${kept.trimEnd()}…`;
}

function boxOf({ x, y }: RelationPoint, { text, dx, dy, anchor }: Label): LabelBox {
  const width = widthOf(text);
  const toCentre = { start: width / 2, middle: 0, end: -width / 2 }[anchor];
  return { x: x + dx + toCentre, y: y + dy, w: width + 8 };
}

const meetsCircle = ({ x, y, w }: LabelBox, circle: RelationPoint) =>
  Math.abs(circle.x - x) < w / 2 + circle.r && Math.abs(circle.y - y + 4) < circle.r + 6;

/** A line meets a box when their extents overlap and the box has corners on both sides of it. */
function meetsLine({ x, y, w }: LabelBox, { from, to }: { from: Point; to: Point }): boolean {
  const box = { left: x - w / 2, right: x + w / 2, top: y - ASCENT, bottom: y + DESCENT };
  const extent = {
    left: Math.min(from.x, to.x),
    right: Math.max(from.x, to.x),
    top: Math.min(from.y, to.y),
    bottom: Math.max(from.y, to.y),
  };
  const side = (cornerX: number, cornerY: number) =>
    Math.sign((to.x - from.x) * (cornerY - from.y) - (to.y - from.y) * (cornerX - from.x));
  const sides = [box.left, box.right].flatMap((cornerX) =>
    [box.top, box.bottom].map((cornerY) => side(cornerX, cornerY)),
  );
  return overlap(box, extent) && new Set(sides).size > 1;
}

/** The label of a ring, just inside its rim. `self` and `scale` are those of the projection. */
export function ringLabelBox(radius: number, angle: number, { self, scale }: Projection): LabelBox {
  const distance = radius * scale - 16;
  const [x, y] = [self.x + Math.cos(angle) * distance, self.y + Math.sin(angle) * distance + 4];
  return { x, y, w: RING_LABEL_WIDTH };
}

export const meetsAnyCircle = (box: LabelBox, { drawn }: Projection) =>
  drawn.some((circle) => meetsCircle(box, circle));

/** The direction in which a ring's label meets no circle; the preferred one when there is none. */
export function ringLabelAngle(radius: number, projection: Projection): number {
  const isFree = (angle: number) =>
    !meetsAnyCircle(ringLabelBox(radius, angle, projection), projection);
  return RING_LABEL_ANGLES.find(isFree) ?? RING_LABEL_ANGLES[0]!;
}

/**
 * The labels that have room, by entity; the selected one always has. Only those of related entities
 * may stand across a line, when there is no better place. The points are those on the screen.
 */
export function relationLabels(
  points: RelationPoint[],
  { selected, neighbors }: Focus,
  { labels: others = [], lines = [], mapWidth = Infinity }: Surroundings = {},
): Map<string, Label> {
  const rank = ({ id, family }: RelationPoint) =>
    4 * Number(id === selected) + 2 * Number(neighbors.has(id)) + Number(family);
  const taken = [...others];

  function hasRoom(point: RelationPoint, { x, y, w }: LabelBox): boolean {
    const meetsLabel = (box: LabelBox) =>
      Math.abs(box.x - x) < (w + box.w) / 2 && Math.abs(box.y - y) < 15;
    const isOnCircle = points.some((other) => other !== point && meetsCircle({ x, y, w }, other));
    const isCutOff = Math.abs(x) + w / 2 > mapWidth / 2;
    return !isOnCircle && !isCutOff && !taken.some(meetsLabel);
  }

  const labels = new Map<string, Label>();
  for (const point of points.toSorted((a, b) => rank(b) - rank(a) || b.count - a.count)) {
    const text = shortName(point.name);
    const radius = point.r + (point.id === selected ? GLOW : 0);
    const choices = PLACES.map((place) => ({ text, ...place(radius) }));
    const free = choices.filter((choice) => hasRoom(point, boxOf(point, choice)));
    const isCrossed = (choice: Label) =>
      lines.some((line) => meetsLine(boxOf(point, choice), line));
    const isLinked = point.id === selected || neighbors.has(point.id);
    const label =
      free.find((choice) => !isCrossed(choice)) ??
      (isLinked ? free[0] : undefined) ??
      (point.id === selected ? choices[0] : undefined);
    if (!label) continue;
    labels.set(point.id, label);
    taken.push(boxOf(point, label));
    if (labels.size === LABEL_BUDGET) break;
  }
  return labels;
}
