// A label steps aside, clear of the selected point. Of two that meet, only the first to take its room is shown.
import { clamp, overlap, type Box, type Point } from "#window/canvas";
import { EDGE_MARGIN, type Disc } from "./geometry.ts";

/** A place for a text: it starts at `x` when aligned left, and ends there when aligned right. */
export interface LabelSpot extends Point {
  id: string;
  align: "left" | "right";
}

interface TextSize {
  width: number;
  size: number;
}

/** Every place that a label may take, and the id of the one that it should take now. */
export interface Placing {
  spots: LabelSpot[];
  pick: string;
}

/** The parts of the font size above and below the baseline. */
const ASCENT = 0.8;
const DESCENT = 0.25;

function boxOf({ x, y, align }: LabelSpot, { width, size }: TextSize): Box {
  const left = align === "left" ? x : x - width;
  return { left, right: left + width, top: y - ASCENT * size, bottom: y + DESCENT * size };
}

function covers(spot: LabelSpot, text: TextSize, disc: Disc): boolean {
  const { left, right, top, bottom } = boxOf(spot, text);
  const [nearestX, nearestY] = [clamp(disc.x, left, right), clamp(disc.y, top, bottom)];
  return Math.hypot(nearestX - disc.x, nearestY - disc.y) < disc.r;
}

/** A label that is shown nowhere: it fades away where it stood. */
export const hide = (placing: Placing): Placing => ({ ...placing, pick: "" });

/** Notes the room that a label takes. It is shown nowhere while another stands in its place. */
export function takeRoom(placing: Placing, text: TextSize, taken: Box[]): Placing {
  const box = boxOf(
    placing.spots.find(({ id }) => id === placing.pick)!,
    text,
  );
  if (taken.some((other) => overlap(box, other))) return hide(placing);
  taken.push(box);
  return placing;
}

/** A spot moved above and below the disc, and the id of the nearer of the two. */
function escapes(spot: LabelSpot, size: number, disc: Disc): Placing {
  const up = { ...spot, id: `${spot.id}u`, y: Math.min(spot.y, disc.y - disc.r - DESCENT * size) };
  const down = { ...spot, id: `${spot.id}d`, y: Math.max(spot.y, disc.y + disc.r + ASCENT * size) };
  const middle = spot.y - ((ASCENT - DESCENT) / 2) * size;
  return { spots: [up, down], pick: middle <= disc.y ? up.id : down.id };
}

/**
 * The title of an orbiting memory: on its dot's outer side, else on the other, else above or below. A card
 * may cover the dot, but not its title, which keeps to the left of `end`.
 */
export function placeRingLabel(
  dot: Point & { isRight: boolean },
  text: TextSize,
  end: number,
  avoid: Disc | undefined,
): Placing {
  const right: LabelSpot = { id: "r", align: "left", x: dot.x + 10, y: dot.y + 3.5 };
  const leftEnd = Math.min(dot.x - 10, end - EDGE_MARGIN);
  const left: LabelSpot = { id: "l", align: "right", x: leftEnd, y: dot.y + 3.5 };
  const fits = (spot: LabelSpot) =>
    spot === right ? spot.x + text.width <= end - EDGE_MARGIN : spot.x - text.width >= EDGE_MARGIN;
  const [outer, inner] = dot.isRight ? [right, left] : [left, right];
  const [preferred, other] = fits(outer) ? [outer, inner] : [inner, outer];
  if (!avoid) return { spots: [right, left], pick: preferred.id };

  const moved = escapes(preferred, text.size, avoid);
  const spots = [right, left, ...moved.spots, ...escapes(other, text.size, avoid).spots];
  if (!covers(preferred, text, avoid)) return { spots, pick: preferred.id };
  return { spots, pick: fits(other) && !covers(other, text, avoid) ? other.id : moved.pick };
}

/** Where the name of a branch stands beside the branch's dot, in pixels. */
export const KID_TEXT_OFFSET = { x: 6, y: 3 };

/** The name of a branch; its dot and its line move with it. */
export function placeKid(dot: Point, text: TextSize, avoid: Disc | undefined): Placing {
  const { x, y } = KID_TEXT_OFFSET;
  const spot: LabelSpot = { id: "k", align: "left", x: dot.x + x, y: dot.y + y };
  if (!avoid) return { spots: [spot], pick: spot.id };
  const moved = escapes(spot, text.size, avoid);
  const isBlocked =
    covers(spot, text, avoid) || Math.hypot(dot.x - avoid.x, dot.y - avoid.y) < avoid.r;
  return { spots: [spot, ...moved.spots], pick: isBlocked ? moved.pick : spot.id };
}

/** The time in which a label fades from one spot to another, in seconds. */
const LABEL_FADE_S = 0.24;

/** How visible each label is at each of its spots. A label that misses a frame starts from nothing. */
export class Fades {
  #before = new Map<string, number>();
  #now = new Map<string, number>();
  #step = 0;

  beginFrame(seconds: number): void {
    this.#before = this.#now;
    this.#now = new Map();
    this.#step = seconds / LABEL_FADE_S;
  }

  /** The spots at which the label shows in this frame, each with its opacity. */
  of(label: string, { spots, pick }: Placing): [spot: LabelSpot, fade: number][] {
    return spots.flatMap((spot) => {
      const key = `${label}|${spot.id}`;
      const change = spot.id === pick ? this.#step : -this.#step;
      const fade = clamp((this.#before.get(key) ?? 0) + change, 0, 1);
      if (!fade) return [];
      this.#now.set(key, fade);
      return [[spot, fade]];
    });
  }
}
