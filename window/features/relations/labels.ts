import type { Focus, RelationPoint } from "./places.ts";

/** The most labels on the map, and the most characters in one. */
const LABEL_BUDGET = 18;
const MAX_CHARACTERS = 12;
/** The distance from a circle's lower edge to its label's baseline, in pixels. */
export const LABEL_DROP = 13;

/** A label's centre, baseline and width. */
export interface LabelBox {
  x: number;
  y: number;
  w: number;
}

/** The labels that have room, by entity; the selected one always has. The points are those on the screen. */
export function relationLabels(
  points: RelationPoint[],
  { selected, neighbors }: Focus,
  ringLabels: LabelBox[] = [],
): Map<string, string> {
  const rank = ({ id, family }: RelationPoint) =>
    4 * Number(id === selected) + 2 * Number(neighbors.has(id)) + Number(family);
  const taken = [...ringLabels];
  const labels = new Map<string, string>();
  for (const point of points.toSorted((a, b) => rank(b) - rank(a) || b.count - a.count)) {
    const characters = Array.from(point.name);
    const { x } = point;
    const y = point.y + point.r + LABEL_DROP;
    const w = Math.min(MAX_CHARACTERS, characters.length) * 11 + 8;
    const meetsLabel = (box: LabelBox) =>
      Math.abs(box.x - x) < (w + box.w) / 2 && Math.abs(box.y - y) < 15;
    const meetsCircle = (other: RelationPoint) =>
      other !== point &&
      Math.abs(other.x - x) < w / 2 + other.r &&
      Math.abs(other.y - y + 4) < other.r + 6;
    if (point.id !== selected && (taken.some(meetsLabel) || points.some(meetsCircle))) continue;
    const isLong = characters.length > MAX_CHARACTERS;
    labels.set(
      point.id,
      isLong ? `${characters.slice(0, MAX_CHARACTERS - 1).join("")}…` : point.name,
    );
    taken.push({ x, y, w });
    if (labels.size === LABEL_BUDGET) break;
  }
  return labels;
}
