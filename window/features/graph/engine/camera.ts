import { clamp, ZOOM_STEP, type Point } from "#window/canvas";
import type { Vector } from "../layout/directions.ts";
import { perspective, PROJECTION_X, PROJECTION_Y, projector, type Rotation } from "./projection.ts";

const DEFAULT_ROTATION: Rotation = { x: -0.1, y: 0.2 };
/** The height of the galaxy's origin as a share of the canvas, and the projection's base scale. */
const ANCHOR_Y = 0.42;
const BASE_SCALE = 0.86;
/** The shares of the canvas's width and height that the galaxy may fill at zoom 1. */
const GALAXY_FIT_W = 0.52;
const GALAXY_FIT_H = 0.44;
const ZOOM_MIN = 0.5;
const ZOOM_DEFAULT = 0.85;
/** At the highest zoom the smallest node would span this share of the canvas's shorter side. */
const NODE_FILL = 0.5;
/** The share of the remaining way that an easing zoom covers in each frame. */
const ZOOM_EASE = 0.18;
/** Radians for each pixel of a drag. */
const TURN_RATE = 0.005;
/** The pixels that a node's and an edge's card take at the canvas's right, and those that a focused node keeps from its card. */
const CARD_ROOM = 344;
const EDGE_CARD_ROOM = 386;
const CARD_DISTANCE = 200;
/** Half the width of a neighbour's name, in pixels. */
const NAME_ROOM = 65;

/** Ties the zoom to whole levels: the lowest has zoom 1 and the highest zoom 2. */
export interface Levels {
  level: number;
  min: number;
  max: number;
  defaultLevel: number;
  /** Asks the owner of the level to adopt another. */
  onLevel: (level: number) => void;
}

/** What the camera looks at, and through how large a canvas. */
export interface View {
  width: number;
  height: number;
  /** The radii of the galaxy and of its smallest node, in layout units. */
  radius: number;
  smallestRadius: number;
}

const levelStep = ({ min, max }: Levels) => 2 ** (1 / Math.max(1, max - min));
const levelZoom = (levels: Levels, level: number) => levelStep(levels) ** (level - levels.min);
const levelFromZoom = (levels: Levels, zoom: number) =>
  clamp(
    Math.round(levels.min + Math.log(zoom) / Math.log(levelStep(levels))),
    levels.min,
    levels.max,
  );

/** The factor that makes the whole galaxy fit the canvas. It only ever shrinks. */
function fitZoom({ width, height, radius }: View): number {
  if (!radius) return 1;
  const extent = radius * Math.min(1.7, perspective(radius)) * BASE_SCALE;
  return Math.min(
    1,
    (GALAXY_FIT_W * width) / (extent * PROJECTION_X),
    (GALAXY_FIT_H * height) / (extent * PROJECTION_Y),
  );
}

/**
 * Where a focused node stands: at the centre, or further left where its card would cover its name or
 * a neighbour. `offsets` tell how far to the right of the node its neighbours lie.
 */
function focusSpot({ width, height }: View, offsets: number[]): Point {
  const free = width - CARD_ROOM;
  if (free <= 0) return { x: width / 2, y: height / 2 };
  const beside = Math.min(width / 2, Math.max(free / 2, free - CARD_DISTANCE));
  const least = NAME_ROOM - Math.min(0, ...offsets);
  const most = free - NAME_ROOM - Math.max(0, ...offsets);
  return { x: least < most ? clamp(beside, least, most) : (least + most) / 2, y: height / 2 };
}

/** Whole levels within their range, free steps beyond it. */
function steppedZoom(zoom: number, direction: 1 | -1, levels: Levels | undefined): number {
  if (!levels) return zoom * ZOOM_STEP ** direction;
  const level = levelFromZoom(levels, zoom);
  const top = levelZoom(levels, levels.max);
  if (direction < 0 && zoom > top * 1.001) return Math.max(top, zoom / ZOOM_STEP);
  const next = level + direction;
  return next < levels.min || next > levels.max
    ? zoom * ZOOM_STEP ** direction
    : levelZoom(levels, next);
}

/** Rotation, pan and zoom of the galaxy. While the canvas has no area, the zoom stays as it is. */
export class Camera {
  rotation = DEFAULT_ROTATION;
  pan: Point = { x: 0, y: 0 };
  zoom = ZOOM_DEFAULT;
  readonly #view: () => View;
  #levels: Levels | undefined;
  /** Where the zoom is easing to, and the point that stays in place; the canvas's centre without one. */
  #ease: { target: number; anchor?: Point | undefined } | undefined;

  constructor(view: () => View) {
    this.#view = view;
  }

  get isEasing(): boolean {
    return this.#ease !== undefined;
  }

  /** The projection of this moment. */
  projector() {
    const view = this.#view();
    const scale = BASE_SCALE * fitZoom(view) * this.zoom;
    return projector(
      this.rotation,
      view.width / 2 + this.pan.x,
      view.height * ANCHOR_Y + this.pan.y,
      scale,
    );
  }

  spin(yaw: number): void {
    this.rotation = { x: this.rotation.x, y: this.rotation.y + yaw };
  }

  turnBy(dx: number, dy: number): void {
    this.rotation = {
      x: clamp(this.rotation.x - dy * TURN_RATE, -0.9, 0.9),
      y: this.rotation.y + dx * TURN_RATE,
    };
  }

  panBy(dx: number, dy: number): void {
    this.pan = { x: this.pan.x + dx, y: this.pan.y + dy };
  }

  /** Zooms at once; what lies under `anchor` stays there. */
  zoomBy(factor: number, anchor: Point): void {
    const next = this.#intended * factor;
    this.#ease = undefined;
    this.#applyZoom(next, anchor);
  }

  stepZoom(direction: 1 | -1): void {
    this.#zoomTo(steppedZoom(this.#intended, direction, this.#levels));
  }

  /** Follows the owner's level, easing about `anchor`. */
  setLevels(levels: Levels | undefined, anchor?: Point): void {
    const before = this.#levels;
    this.#levels = levels;
    if (!levels) {
      if (before) this.#resetZoom();
    } else if (
      before?.level !== levels.level &&
      levelFromZoom(levels, this.#intended) !== levels.level
    ) {
      this.#zoomTo(levelZoom(levels, levels.level), before ? anchor : this.#origin);
    }
  }

  /** One frame of the zoom's ease, or with `atOnce` all that is left of it. */
  advance(atOnce = false): void {
    if (!this.#ease || this.#isBlind) return;
    const { target, anchor } = this.#ease;
    const goal = clamp(target, ZOOM_MIN, this.#maxZoom);
    const isThere = atOnce || Math.abs(goal - this.zoom) < 0.001;
    if (isThere) this.#ease = undefined;
    this.#applyZoom(isThere ? goal : this.zoom + (target - this.zoom) * ZOOM_EASE, anchor);
  }

  /** Goes close to a point of the galaxy. */
  focus(point: Vector, neighbors: Vector[] = []): void {
    this.zoom = Math.max(this.zoom, 1.2);
    this.panTo(point, neighbors);
  }

  /** Puts a point of the galaxy at the focus spot, where a running ease keeps it. */
  panTo(point: Vector, neighbors: Vector[] = []): void {
    const { x, y } = this.#placeOf(point);
    const growth = this.#intended / this.zoom;
    const offsets = neighbors.map((neighbor) => (this.#placeOf(neighbor).x - x) * growth);
    const spot = focusSpot(this.#view(), offsets);
    if (this.#ease) this.#ease.anchor = spot;
    this.panBy(spot.x - x, spot.y - y);
  }

  /** Moves a node or the ends of an edge out from under its card, as far as there is room. */
  uncover(ends: Vector[]): void {
    const places = ends.map((end) => this.#placeOf(end).x);
    const hidden = Math.max(...places) - (this.#view().width - EDGE_CARD_ROOM - NAME_ROOM);
    const room = Math.min(...places) - NAME_ROOM;
    this.panBy(-Math.max(0, Math.min(hidden, room)), 0);
  }

  reset(): void {
    this.rotation = DEFAULT_ROTATION;
    this.pan = { x: 0, y: 0 };
    if (this.#levels)
      this.#zoomTo(levelZoom(this.#levels, this.#levels.defaultLevel), this.#origin);
    else this.#resetZoom();
    // Also when the level is the default already: a selection may have raised it to that.
    this.#levels?.onLevel(this.#levels.defaultLevel);
  }

  /** The galaxy's own place on the canvas. The first view and a reset zoom about it, so that they look alike. */
  get #origin(): Point {
    const { width, height } = this.#view();
    return { x: width / 2, y: height * ANCHOR_Y };
  }

  #placeOf(point: Vector): Point {
    return this.projector()(point, { x: 0, y: 0, z: 0, k: 1 });
  }

  get #intended(): number {
    return this.#ease?.target ?? this.zoom;
  }

  get #isBlind(): boolean {
    const { width, height } = this.#view();
    return !width || !height;
  }

  get #maxZoom(): number {
    const view = this.#view();
    const smallest = view.smallestRadius * BASE_SCALE * fitZoom(view);
    return Math.max(1, ((NODE_FILL / 2) * Math.min(view.width, view.height)) / smallest);
  }

  #resetZoom(): void {
    this.#ease = undefined;
    this.zoom = ZOOM_DEFAULT;
  }

  #zoomTo(target: number, anchor?: Point): void {
    this.#ease = { target, anchor };
    this.#syncLevel();
  }

  #applyZoom(next: number, anchor: Point | undefined): void {
    if (this.#isBlind) return;
    const { width, height } = this.#view();
    const zoom = clamp(next, ZOOM_MIN, this.#maxZoom);
    const factor = zoom / this.zoom;
    const x = (anchor?.x ?? width / 2) - width / 2;
    const y = (anchor?.y ?? height / 2) - height * ANCHOR_Y;
    this.pan = { x: x + (this.pan.x - x) * factor, y: y + (this.pan.y - y) * factor };
    this.zoom = zoom;
    this.#syncLevel();
  }

  /** During an ease its target decides, so the owner hears the new level at the start. */
  #syncLevel(): void {
    if (!this.#levels) return;
    const level = levelFromZoom(this.#levels, this.#intended);
    if (level !== this.#levels.level) this.#levels.onLevel(level);
  }
}
