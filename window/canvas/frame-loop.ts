import { reducedMotion } from "#window/lib";

/** After this many ms without activity a scene is idle. */
const IDLE_AFTER_MS = 1200;
/** The least time between two frames of an idle scene, in ms: 30 a second, with some slack. */
const IDLE_FRAME_MS = 1000 / 30 - 2;

interface Scene {
  /** `now` is in ms on the monotonic clock. */
  draw: (now: number) => void;
  /** A covered scene stands still. */
  isCovered: () => boolean;
  /** Something moves that deserves every frame: a drag, a glide, an ease. */
  isBusy: (now: number) => boolean;
}

/**
 * Draws a scene at every frame while it is busy or in use, and at 30 a second when idle. A covered
 * scene is drawn once for each `touch`, a calm one rests when idle, and a hidden window asks for no
 * frames at all.
 */
export class FrameLoop {
  readonly #scene: Scene;
  readonly #life = new AbortController();
  readonly #reducedMotion = reducedMotion();
  #request: number | undefined;
  #lastFrame = -Infinity;
  #lastActivity = -Infinity;

  constructor(scene: Scene) {
    this.#scene = scene;
    const { signal } = this.#life;
    document.addEventListener("visibilitychange", () => this.#ask(), { signal });
    this.#reducedMotion?.addEventListener("change", () => this.#ask(), { signal });
    this.#ask();
  }

  /** Nothing in the scene may move by itself. */
  get isCalm(): boolean {
    return this.#reducedMotion?.matches ?? false;
  }

  /** The user did something, or the scene's data, options or size changed. */
  touch(): void {
    this.#lastActivity = performance.now();
    this.#ask();
  }

  destroy(): void {
    this.#life.abort();
    if (this.#request !== undefined) cancelAnimationFrame(this.#request);
  }

  #ask(): void {
    if (!document.hidden && !this.#life.signal.aborted)
      this.#request ??= requestAnimationFrame(this.#frame);
  }

  readonly #frame = (now: number): void => {
    this.#request = undefined;
    const isCovered = this.#scene.isCovered();
    const isIdle =
      !isCovered && !this.#scene.isBusy(now) && now - this.#lastActivity > IDLE_AFTER_MS;
    const isLast = isCovered || (isIdle && this.isCalm);
    if (!isLast) this.#ask();
    if (isIdle && !isLast && now - this.#lastFrame < IDLE_FRAME_MS) return;
    this.#lastFrame = now;
    this.#scene.draw(now);
  };
}
