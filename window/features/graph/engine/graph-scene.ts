import {
  clamp,
  followPointer,
  FrameLoop,
  Surface,
  wheelZoomFactor,
  type Box,
  type CanvasPalette,
  type Point,
  type Spot,
} from "#window/canvas";
import { Camera, type Levels } from "./camera.ts";
import { drawGraph } from "./draw-graph.ts";
import { GalaxyModel } from "./galaxy-model.ts";
import { hitAt, type Hit, type Hits } from "./hits.ts";
import { LVR, type EngineLink, type EngineNode } from "./items.ts";

/** Radians by which the galaxy turns on its own in a sixtieth of a second. */
const AUTO_ROTATE_STEP = 0.0011;
/** It stands still above this zoom, and for this many ms after the user has moved it. */
const AUTO_ROTATE_MAX_ZOOM = 2;
const AUTO_RESUME_DELAY = 2600;
/** The canvas's data attributes tell the statistics of one frame in this many. */
const STATISTICS_EVERY = 30;

/** The height of the workspace's bar, which lies over the canvas. */
const TOP_BAR = 54;

export interface Highlight {
  keys: ReadonlySet<string>;
  /** In ms on the monotonic clock. */
  until: number;
}

export interface SceneOptions {
  palette: CanvasPalette;
  /** Multiplies every alpha. Below 1 the scene is covered: it is drawn once and stands still. */
  dimAll?: number;
  noLabels?: boolean;
  discreteZoom?: Levels | undefined;
  /** The radius of the whole galaxy, shown or not, in layout units. */
  fitRadius?: number | undefined;
  nodeScale?: number;
  labelBudget?: number | undefined;
  selectedEdgeId?: string | undefined;
  highlight?: Highlight | null;
  /** An element beside the canvas that lies over it; names keep clear of that. */
  legend?: HTMLElement | null;
  onHover?: (hit: Hit | null) => void;
  /** Without a node after a click on nothing. */
  onSelect?: (nodeId?: string) => void;
  onSelectEdge?: (edgeId: string) => void;
}

function boxOf({ offsetLeft: left, offsetTop: top, offsetWidth, offsetHeight }: HTMLElement): Box {
  return { left, top, right: left + offsetWidth, bottom: top + offsetHeight };
}

/** The galaxy on a canvas: it turns, follows pointer and wheel, and tells what was picked. */
export class GraphScene {
  readonly #canvas: HTMLCanvasElement;
  readonly #model = new GalaxyModel();
  readonly #surface: Surface;
  readonly #camera: Camera;
  readonly #loop: FrameLoop;
  readonly #releasePointer: () => void;
  #options: SceneOptions;
  #hits: Hits | undefined;
  #drag: "turn" | "pan" | undefined;
  /** From when on the galaxy turns on its own. */
  #turnsFrom = 0;
  #lastFrame = Infinity;
  #frames = 0;

  constructor(canvas: HTMLCanvasElement, options: SceneOptions) {
    this.#canvas = canvas;
    this.#options = options;
    this.#surface = new Surface(canvas, () => this.#resized());
    this.#camera = new Camera(() => ({
      width: this.#surface.width,
      height: this.#surface.height,
      radius: this.#options.fitRadius ?? 0,
      smallestRadius: LVR[this.#model.deepestLevel]! * (this.#options.nodeScale ?? 1),
    }));
    this.#camera.setLevels(options.discreteZoom);
    this.#loop = new FrameLoop({
      draw: (now) => this.#draw(now),
      isCovered: () => this.#isCovered,
      isBusy: (now) =>
        Boolean(
          this.#drag ||
          this.#camera.isEasing ||
          this.#model.isMoving(now) ||
          this.#highlightAt(now),
        ),
    });
    this.#releasePointer = followPointer(canvas, {
      onHover: (point) => this.#hover(point),
      onPress: ({ button, shiftKey }) => {
        this.#drag = button !== 0 || shiftKey ? "pan" : "turn";
        this.#holdStill(Infinity);
      },
      onDrag: (dx, dy) => {
        if (this.#drag === "pan") this.#camera.panBy(dx, dy);
        else this.#camera.turnBy(dx, dy);
        this.#options.onHover?.(null);
        canvas.style.cursor = "grabbing";
      },
      onRelease: (click) => this.#release(click),
      onWheel: (event, point) => this.#wheel(event, point),
    });
  }

  /** With `reveal`, nodes glide slowly and the new links appear one after another. */
  setData(nodes: EngineNode[], links: EngineLink[], reveal = false): void {
    this.#model.setData(nodes, links, performance.now(), reveal);
    this.#loop.touch();
  }

  setSelected(id: string | null): void {
    this.#model.select(id);
    this.#loop.touch();
  }

  setOptions(options: SceneOptions): void {
    const { selectedEdgeId } = options;
    const isNewEdge = selectedEdgeId && selectedEdgeId !== this.#options.selectedEdgeId;
    this.#options = options;
    this.#model.selectEdge(selectedEdgeId);
    const selectedId = this.#model.selected?.node.id;
    const drawn = this.#hits?.bodies.find(({ node }) => node.id === selectedId);
    this.#camera.setLevels(options.discreteZoom, drawn && { x: drawn.x, y: drawn.y });
    const edge =
      isNewEdge && this.#model.strands.find(({ link }) => link.edgeId === selectedEdgeId);
    if (edge) this.#camera.uncover([edge.source.node.P, edge.target.node.P]);
    this.#loop.touch();
  }

  /** Selects a node and holds it in the middle of the stage, clear of its card. */
  focusNode(id: string): void {
    const body = this.#model.get(id);
    if (!body) return;
    this.#model.select(id);
    this.#camera.focus(body.node.P, this.#model.nearby);
    // After a click, the galaxy turns on at the time that the click has set.
    if (this.#turnsFrom <= performance.now()) this.#turnsFrom = Infinity;
    this.#loop.touch();
  }

  /** The nodes in sight, for the keyboard. */
  spots(): Spot[] {
    const { width, height } = this.#surface;
    return (this.#hits?.bodies ?? [])
      .filter(({ x, y }) => x > 0 && x < width && y > TOP_BAR && y < height)
      .map(({ node: { id, name }, x, y, r }) => ({ id, name, x, y, r }));
  }

  stepZoom(direction: 1 | -1): void {
    this.#camera.stepZoom(direction);
    this.#loop.touch();
  }

  /** Back to the first view, with nothing selected. */
  reset(): void {
    this.#camera.reset();
    this.#holdStill(0);
    this.#options.onSelect?.();
  }

  destroy(): void {
    this.#releasePointer();
    this.#surface.destroy();
    this.#loop.destroy();
  }

  get #isCovered(): boolean {
    return (this.#options.dimAll ?? 1) < 1;
  }

  /** A node that is held in focus stays there; any other selection comes out from under its card. */
  #resized(): void {
    const { selected, nearby } = this.#model;
    if (selected && !this.#drag && this.#turnsFrom === Infinity)
      this.#camera.panTo(selected.node.P, nearby);
    else this.#camera.uncover(selected ? [selected.node.P] : nearby);
    this.#loop.touch();
  }

  #highlightAt(now: number): ReadonlySet<string> | undefined {
    const { highlight } = this.#options;
    return highlight && now < highlight.until ? highlight.keys : undefined;
  }

  #holdStill(ms: number): void {
    this.#turnsFrom = performance.now() + ms;
    this.#loop.touch();
  }

  #hitAt(point: Point | null): Hit | null {
    return point && this.#hits ? hitAt(this.#hits, point) : null;
  }

  #hover(point: Point | null): void {
    const hit = this.#hitAt(point);
    this.#canvas.style.cursor = hit ? "pointer" : "grab";
    this.#options.onHover?.(hit);
  }

  #release(click: Point | null): void {
    const picks = click !== null && this.#drag === "turn";
    this.#drag = undefined;
    this.#canvas.style.cursor = "grab";
    this.#holdStill(AUTO_RESUME_DELAY);
    if (!picks) return;
    const hit = this.#hitAt(click);
    if (hit?.type === "edge") this.#options.onSelectEdge?.(hit.id);
    else this.#options.onSelect?.(hit?.id);
  }

  /** A pinch on a touchpad arrives as a wheel event with Ctrl. */
  #wheel({ ctrlKey, metaKey, deltaX, deltaY }: WheelEvent, point: Point): void {
    if (ctrlKey || metaKey) {
      this.#camera.zoomBy(wheelZoomFactor(deltaY), point);
      this.#loop.touch();
    } else {
      this.#camera.panBy(-deltaX, -deltaY);
      this.#holdStill(AUTO_RESUME_DELAY);
    }
  }

  /** Turns the galaxy by the time since the last frame; after a long pause by no more than four steps. */
  #turn(now: number): void {
    const steps = clamp(((now - this.#lastFrame) * 60) / 1000, 0, 4);
    this.#lastFrame = now;
    const mayTurn = !this.#isCovered && !this.#loop.isCalm;
    const isFree = mayTurn && !this.#drag && now >= this.#turnsFrom;
    if (isFree && this.#camera.zoom <= AUTO_ROTATE_MAX_ZOOM)
      this.#camera.spin(AUTO_ROTATE_STEP * steps);
  }

  #draw(now: number): void {
    const { context, width, height, isEmpty } = this.#surface;
    if (isEmpty) return;
    const {
      palette,
      dimAll = 1,
      noLabels = false,
      nodeScale = 1,
      labelBudget = 90,
      selectedEdgeId,
      legend,
    } = this.#options;
    // A covered scene gets one frame only, which shows the end of whatever was under way.
    const moment = this.#isCovered ? Number.MAX_VALUE : now;
    this.#turn(now);
    this.#camera.advance(this.#isCovered);
    this.#model.advance(moment);
    this.#surface.clear();
    const { zoom } = this.#camera;
    const { hits, statistics } = drawGraph(context, {
      model: this.#model,
      project: this.#camera.projector(),
      now: moment,
      highlight: this.#highlightAt(moment),
      width,
      height,
      zoom,
      palette,
      dimAll,
      noLabels,
      nodeScale,
      labelBudget,
      selectedEdgeId,
      reserved: legend ? boxOf(legend) : undefined,
    });
    this.#hits = hits;
    if (++this.#frames % STATISTICS_EVERY) return;
    const { labels, onScreen, dimmed, dropped, medianR } = statistics();
    Object.assign(this.#canvas.dataset, {
      graphZoom: zoom.toFixed(3),
      graphLabels: labels,
      graphOnScreen: onScreen,
      graphDimmed: dimmed,
      graphDropped: dropped,
      graphMedianR: medianR.toFixed(2),
    });
  }
}
