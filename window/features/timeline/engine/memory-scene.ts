import { followPointer, FrameLoop, Surface, type CanvasPalette, type Point } from "#window/canvas";
import { Brush } from "./brush.ts";
import { drawMemory } from "./draw-memory.ts";
import type { MemorySceneData, TimelineHit, TimelineTarget } from "./frame.ts";
import { hitAt, pointX } from "./geometry.ts";
import { Fades } from "./label-places.ts";

/** The drag that moves the window by one period, in pixels. */
const DRAG_STEP = 70;
/** The room that a card takes at the right, with some air, and half the width of a week's caption, in pixels. */
const CARD_ROOM = 360;
const CAPTION_REACH = 70;
/** The most that one frame advances the scene, in seconds. */
const MAX_FRAME_S = 0.1;

export interface SceneView {
  data: MemorySceneData;
  palette: CanvasPalette;
  /** A covered scene stands still. */
  isCovered: boolean;
  /** A card stands at the right, of which the selected point keeps clear. */
  hasCard: boolean;
}

export interface SceneRequests {
  onPick: (target: TimelineTarget) => void;
  /** By so many periods; negative is earlier. */
  onShift: (steps: number) => void;
  onDrill: (key: string) => void;
}

/** Draws the timeline on a canvas, and turns the pointer's input into requests. */
export class MemoryScene {
  readonly #canvas: HTMLCanvasElement;
  readonly #surface: Surface;
  readonly #loop: FrameLoop;
  readonly #stopFollowing: () => void;
  readonly #fades = new Fades();
  #view: SceneView | undefined;
  #hits: TimelineHit[] = [];
  #time = 0;
  #lastFrame: number | undefined;
  /** What the drag has not yet turned into steps, in pixels; null without a drag. */
  #pan: number | null = null;
  #titleEnd = 0;

  constructor(canvas: HTMLCanvasElement, requests: SceneRequests) {
    this.#canvas = canvas;
    this.#surface = new Surface(canvas, () => {
      this.#moveAside();
      this.#loop.touch();
    });
    this.#loop = new FrameLoop({
      draw: (now) => this.#draw(now),
      isCovered: () => this.#view?.isCovered ?? true,
      isBusy: () => this.#pan !== null,
    });
    const hitUnder = (point: Point | null) => point && hitAt(this.#hits, point);
    this.#stopFollowing = followPointer(canvas, {
      onHover: (point) => (canvas.style.cursor = hitUnder(point) ? "pointer" : "default"),
      onPress: () => (this.#pan = 0),
      onDrag: (dx) => {
        canvas.style.cursor = "ew-resize";
        const pan = (this.#pan ?? 0) + dx;
        this.#pan = pan % DRAG_STEP;
        // Dragging to the right brings earlier periods.
        if (Math.abs(pan) >= DRAG_STEP) requests.onShift(-Math.trunc(pan / DRAG_STEP));
      },
      onRelease: (click) => {
        this.#pan = null;
        canvas.style.cursor = "default";
        const hit = hitUnder(click);
        if (hit) requests.onPick(hit);
      },
      onDoubleClick: (point) => {
        const hit = hitUnder(point);
        if (hit?.type === "point") requests.onDrill(hit.key);
      },
    });
  }

  show(view: SceneView): void {
    this.#view = view;
    this.#moveAside();
    this.#loop.touch();
  }

  destroy(): void {
    this.#stopFollowing();
    this.#loop.destroy();
    this.#surface.destroy();
  }

  /** Moves the whole canvas to the left as far as the card would cover the selected point. */
  #moveAside(): void {
    if (!this.#view) return;
    const { data, hasCard } = this.#view;
    const { width } = this.#surface;
    const end = pointX(data.selIdx, data.points.length, width) + CAPTION_REACH;
    const aside = hasCard ? Math.min(0, width - CARD_ROOM - end) : 0;
    this.#canvas.style.translate = `${aside}px`;
    this.#titleEnd = hasCard ? width - CARD_ROOM - aside : width;
  }

  #draw(now: number): void {
    if (!this.#view || this.#surface.isEmpty) return;
    const { data, palette, isCovered } = this.#view;
    const elapsed = Math.min((now - (this.#lastFrame ?? now)) / 1000, MAX_FRAME_S);
    this.#lastFrame = now;
    if (!isCovered && !this.#loop.isCalm) this.#time += elapsed;
    // No frame follows that of a covered scene, so its labels can't fade in.
    this.#fades.beginFrame(isCovered ? Infinity : elapsed);
    this.#hits = [];
    this.#surface.clear();
    const { context, width, height } = this.#surface;
    const brush = new Brush(context, palette);
    drawMemory(
      {
        brush,
        palette,
        width,
        height,
        titleEnd: this.#titleEnd,
        time: this.#time,
        fades: this.#fades,
        labels: [],
        hits: this.#hits,
      },
      data,
    );
  }
}
