import type { TimelineItem } from "#api";
import type { Box, CanvasPalette } from "#window/canvas";
import type { FloatingMark, TimelinePoint } from "../points.ts";
import type { Brush } from "./brush.ts";
import type { Disc } from "./geometry.ts";
import type { Fades } from "./label-places.ts";

export interface MemorySceneData {
  /** Five at most, the earliest first. */
  points: TimelinePoint[];
  selIdx: number;
  canShiftEarlier: boolean;
  canShiftLater: boolean;
  floats: FloatingMark[];
  todayKey: string;
}

/** What a click can mean. `index` is that of the point. */
export type TimelineTarget =
  | { type: "point"; index: number; key: string }
  | { type: "memory"; index: number; key: string; item: TimelineItem }
  | { type: "float"; item: TimelineItem }
  | { type: "direction"; direction: -1 | 1 };

export type TimelineHit = Disc & TimelineTarget;

/** All that one picture is drawn with. */
export interface Frame {
  brush: Brush;
  palette: CanvasPalette;
  width: number;
  height: number;
  /** Where the room for titles ends at the right: at the canvas's edge, or at the card that covers it. */
  titleEnd: number;
  /** For how many seconds the scene has been moving. */
  time: number;
  fades: Fades;
  /** Collects the room that labels have taken. */
  labels: Box[];
  /** Collects what can be clicked, in the order of drawing. */
  hits: TimelineHit[];
}

/** A point with its place in the picture. */
export interface PlacedPoint extends TimelinePoint, Disc {
  index: number;
  isSelected: boolean;
}
