/** A canvas that is drawn on in device-independent pixels, whatever its size and the screen's density. */
export class Surface {
  readonly context: CanvasRenderingContext2D;
  width: number;
  height: number;
  readonly #canvas: HTMLCanvasElement;
  readonly #observer: ResizeObserver;

  constructor(canvas: HTMLCanvasElement, onResize: () => void) {
    const context = canvas.getContext("2d");
    if (!context) throw new Error("canvas 2d context 不可用");
    this.context = context;
    this.#canvas = canvas;
    this.width = canvas.clientWidth;
    this.height = canvas.clientHeight;
    this.#observer = new ResizeObserver(() => {
      this.width = canvas.clientWidth;
      this.height = canvas.clientHeight;
      onResize();
    });
    this.#observer.observe(canvas);
  }

  /** Without an area nothing can be drawn, fitted or zoomed. */
  get isEmpty(): boolean {
    return !this.width || !this.height;
  }

  /** Begins a frame. The backing store gets its size only now, as resizing it wipes the picture. */
  clear(): void {
    const ratio = devicePixelRatio || 1;
    const [width, height] = [Math.round(this.width * ratio), Math.round(this.height * ratio)];
    if (this.#canvas.width !== width) this.#canvas.width = width;
    if (this.#canvas.height !== height) this.#canvas.height = height;
    this.context.setTransform(ratio, 0, 0, ratio, 0, 0);
    this.context.clearRect(0, 0, this.width, this.height);
  }

  destroy(): void {
    this.#observer.disconnect();
  }
}
