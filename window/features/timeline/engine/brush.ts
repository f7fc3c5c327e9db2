import { shortenTitle } from "#text";
import { measure, type CanvasPalette, type Point } from "#window/canvas";
import type { Disc } from "./geometry.ts";

interface Paint {
  color: string;
  alpha: number;
}

interface Stroke extends Paint {
  width?: number;
  dash?: number[];
}

interface Lettering extends Paint {
  font: string;
  align?: CanvasTextAlign;
}

/** The four shapes of which the timeline is made. */
export class Brush {
  readonly #context: CanvasRenderingContext2D;
  readonly #palette: CanvasPalette;

  constructor(context: CanvasRenderingContext2D, palette: CanvasPalette) {
    this.#context = context;
    this.#palette = palette;
  }

  sans = (size: number) => `500 ${size.toFixed(1)}px ${this.#palette.font}`;
  mono = (weight: number, size: number) => `${weight} ${size}px ${this.#palette.mono}`;
  width = (text: string, font: string) => measure(this.#context, font, text);

  /** Shortens a text that is longer than `length` times the height of its type. */
  cut(text: string, length: number): string {
    const share = (10 * length) / this.width(text, this.sans(10));
    return share < 1 ? shortenTitle(text, Math.floor(share * text.length)) : text;
  }

  line(from: Point, to: Point, stroke: Stroke): void {
    this.#context.beginPath();
    this.#context.moveTo(from.x, from.y);
    this.#context.lineTo(to.x, to.y);
    this.#stroke(stroke);
  }

  circle(disc: Disc, stroke: Stroke): void {
    this.#trace(disc);
    this.#stroke(stroke);
  }

  disc(disc: Disc, { color, alpha }: Paint): void {
    this.#trace(disc);
    this.#context.fillStyle = color;
    this.#context.globalAlpha = alpha;
    this.#context.fill();
  }

  text(text: string, { x, y }: Point, { color, alpha, font, align = "center" }: Lettering): void {
    Object.assign(this.#context, { font, textAlign: align, fillStyle: color, globalAlpha: alpha });
    this.#context.fillText(text, x, y);
  }

  #trace({ x, y, r }: Disc): void {
    this.#context.beginPath();
    this.#context.arc(x, y, r, 0, 2 * Math.PI);
  }

  #stroke({ color, alpha, width = 1, dash = [] }: Stroke): void {
    Object.assign(this.#context, { strokeStyle: color, globalAlpha: alpha, lineWidth: width });
    this.#context.setLineDash(dash);
    this.#context.stroke();
  }
}
