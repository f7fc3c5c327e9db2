import { clamp } from "#window/canvas";
import type { Vector } from "../layout/directions.ts";
import { linkKey, type EngineLink, type EngineNode } from "./items.ts";
import type { Projected } from "./projection.ts";

/** How long nodes glide to their new places, in ms: usually, and when new links are revealed. */
const EASE_MS = 450;
const REVEAL_EASE_MS = 1800;
/** After the glide, new links begin to show within this many ms; each fades in over the second. */
const REVEAL_SPREAD_MS = 1800;
const REVEAL_FADE_MS = 400;

/** A node as it is shown. Each frame writes its projection here. */
export interface Body extends Projected {
  readonly node: EngineNode;
  /** Where it is in the galaxy now, and where its glide began. */
  at: Vector;
  readonly glidesFrom: Vector | undefined;
  /** The drawn radius in pixels. */
  r: number;
  /** From 0 for the frame's farthest node to 1 for its nearest. */
  depth: number;
  /** The selected node, a neighbour or an ancestor; or an end of the selected edge. */
  isNear: boolean;
  /** Its name is on the far side of the galaxy. */
  isAtBack: boolean;
  /** How far its name has faded for being at the back (undefined before its first frame), and for colliding. */
  back: number | undefined;
  gray: number;
}

/** A link with its two ends. */
export interface Strand {
  readonly link: EngineLink;
  readonly key: string;
  readonly source: Body;
  readonly target: Body;
  /** It touches the selected node or lies on the way to its ancestors. */
  isInFocus: boolean;
  /** When a new link begins to fade in. */
  showsAt: number;
}

/** Where each node's glide begins: where it is shown, or else at its first neighbour that is shown. */
function startsOf(shown: Map<string, Body>, links: EngineLink[]): Map<string, Vector> {
  const starts = new Map(shown.entries().map(([id, { at }]) => [id, at]));
  for (const { from, to } of links) {
    const [source, target] = [shown.get(from), shown.get(to)];
    if (source && !starts.has(to)) starts.set(to, source.at);
    if (target && !starts.has(from)) starts.set(from, target.at);
  }
  return starts;
}

/** The nodes and links that are shown, with what lasts from frame to frame. It knows no canvas. */
export class GalaxyModel {
  /** Each frame sorts them from far to near; as they are nearly in order, that is quick. */
  bodies: Body[] = [];
  strands: Strand[] = [];
  selected: Body | undefined;
  deepestLevel = 0;
  #byId = new Map<string, Body>();
  #selectedId: string | null = null;
  #selectedEdgeId: string | undefined;
  #glide: { start: number; duration: number } | undefined;
  #revealEnd = -Infinity;

  get(id: string): Body | undefined {
    return this.#byId.get(id);
  }

  /** The places of the selected node's neighbours and ancestors, or of the selected edge's ends. */
  get nearby(): Vector[] {
    return this.bodies.filter(({ isNear }) => isNear).map(({ node }) => node.P);
  }

  isMoving(now: number): boolean {
    return this.#glide !== undefined || now < this.#revealEnd;
  }

  /** With `reveal`, nodes glide slowly and the new links appear one after another. */
  setData(nodes: EngineNode[], links: EngineLink[], now: number, reveal = false): void {
    this.advance(now);
    const before = this.#byId;
    const oldKeys = reveal && before.size ? new Set(this.strands.map(({ key }) => key)) : undefined;
    const starts = startsOf(before, links);
    this.bodies = nodes.map((node) => {
      const { back, gray = 0 } = before.get(node.id) ?? {};
      const glidesFrom = starts.get(node.id);
      const unplaced = { x: 0, y: 0, z: 0, k: 1, r: 0, depth: 1, isNear: false, isAtBack: false };
      return { node, at: glidesFrom ?? node.P, glidesFrom, back, gray, ...unplaced };
    });
    this.#byId = new Map(this.bodies.map((body) => [body.node.id, body]));
    this.strands = links.flatMap((link) => {
      const [source, target] = [this.get(link.from), this.get(link.to)];
      const key = linkKey(link.from, link.to);
      return source && target
        ? [{ link, key, source, target, isInFocus: false, showsAt: -Infinity }]
        : [];
    });
    this.deepestLevel = nodes.reduce((deepest, { lv }) => Math.max(deepest, lv), 0);

    const duration = reveal ? REVEAL_EASE_MS : EASE_MS;
    this.#glide = before.size && nodes.length ? { start: now, duration } : undefined;
    const added = oldKeys ? this.strands.filter(({ key }) => !oldKeys.has(key)) : [];
    for (const [index, strand] of added.entries())
      strand.showsAt = now + duration + (index / added.length) * REVEAL_SPREAD_MS;
    this.#revealEnd = added.length ? now + duration + REVEAL_SPREAD_MS + REVEAL_FADE_MS : -Infinity;
    this.select(this.#selectedId);
  }

  /** Marks what is near the selected node: its neighbours and its ancestors. */
  select(id: string | null): void {
    this.#selectedId = id;
    const selected = (this.selected = this.get(id ?? ""));
    const parents = new Map<Body, Body | undefined>();
    for (let body = selected; body && !parents.has(body); body = parents.get(body))
      parents.set(body, this.get(body.node.parentId ?? ""));
    for (const body of this.bodies) body.isNear = parents.has(body);
    for (const strand of this.strands) {
      const { source, target } = strand;
      const touches = source === selected || target === selected;
      const isSelected =
        this.#selectedEdgeId !== undefined && strand.link.edgeId === this.#selectedEdgeId;
      if (touches || isSelected) source.isNear = target.isNear = true;
      strand.isInFocus =
        touches || parents.get(source) === target || parents.get(target) === source;
    }
  }

  /** Marks the edge's two ends as near, so that they have names. */
  selectEdge(id: string | undefined): void {
    if (id === this.#selectedEdgeId) return;
    this.#selectedEdgeId = id;
    this.select(this.#selectedId);
  }

  /** Moves the gliding nodes to where they are at `now`. */
  advance(now: number): void {
    if (!this.#glide) return;
    const progress = clamp((now - this.#glide.start) / this.#glide.duration, 0, 1);
    if (progress === 1) this.#glide = undefined;
    const left = (1 - progress) ** 3;
    for (const body of this.bodies) {
      const {
        glidesFrom: from,
        node: { P },
      } = body;
      if (from)
        body.at = [
          P[0] + (from[0] - P[0]) * left,
          P[1] + (from[1] - P[1]) * left,
          P[2] + (from[2] - P[2]) * left,
        ];
    }
  }
}

/** How far a link has faded in. */
export const revealFactor = ({ showsAt }: Strand, now: number) =>
  clamp((now - showsAt) / REVEAL_FADE_MS, 0, 1);
