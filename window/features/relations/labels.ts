import type { Focus, RelationPoint } from "./places.ts";

/** The most labels on the map, and the most characters in one. */
const LABEL_BUDGET = 18;
const MAX_CHARACTERS = 12;
/** The distance from a circle's lower edge to its label's baseline, in pixels. */
const LABEL_DROP = 13;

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
];

function shortName(name: string): string {
  const characters = Array.from(name);
  if (characters.length <= MAX_CHARACTERS) return name;
  return `${characters.slice(0, MAX_CHARACTERS - 1).join("")}…`;
}

function boxOf({ x, y }: RelationPoint, { text, dx, dy, anchor }: Label): LabelBox {
  // Chinese characters are as wide as the type is high, Latin letters about two thirds of that.
  const width = Array.from(text).reduce((sum, one) => sum + (one < "\u2e80" ? 7 : 11), 0);
  const toCentre = { start: width / 2, middle: 0, end: -width / 2 }[anchor];
  return { x: x + dx + toCentre, y: y + dy, w: width + 8 };
}

/** The labels that have room, by entity; the selected one always has. The points are those on the screen. */
export function relationLabels(
  points: RelationPoint[],
  { selected, neighbors }: Focus,
  ringLabels: LabelBox[] = [],
): Map<string, Label> {
  const rank = ({ id, family }: RelationPoint) =>
    4 * Number(id === selected) + 2 * Number(neighbors.has(id)) + Number(family);
  const taken = [...ringLabels];

  function hasRoom(point: RelationPoint, { x, y, w }: LabelBox): boolean {
    const meetsLabel = (box: LabelBox) =>
      Math.abs(box.x - x) < (w + box.w) / 2 && Math.abs(box.y - y) < 15;
    const meetsCircle = (other: RelationPoint) =>
      other !== point &&
      Math.abs(other.x - x) < w / 2 + other.r &&
      Math.abs(other.y - y + 4) < other.r + 6;
    return !taken.some(meetsLabel) && !points.some(meetsCircle);
  }

  const labels = new Map<string, Label>();
  for (const point of points.toSorted((a, b) => rank(b) - rank(a) || b.count - a.count)) {
    const text = shortName(point.name);
    const choices = PLACES.map((place) => ({ text, ...place(point.r) }));
    const free = choices.find((choice) => hasRoom(point, boxOf(point, choice)));
    const label = free ?? (point.id === selected ? choices[0] : undefined);
    if (!label) continue;
    labels.set(point.id, label);
    taken.push(boxOf(point, label));
    if (labels.size === LABEL_BUDGET) break;
  }
  return labels;
}
