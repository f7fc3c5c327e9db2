/** The most widths that are remembered. */
const LIMIT = 20_000;
const widths = new Map<string, number>();

/** A text's width in a font. It may change the context's font. */
export function measure(context: CanvasRenderingContext2D, font: string, text: string): number {
  const key = `${font}|${text}`;
  let width = widths.get(key);
  if (width === undefined) {
    if (widths.size >= LIMIT) widths.clear();
    context.font = font;
    width = context.measureText(text).width;
    widths.set(key, width);
  }
  return width;
}
