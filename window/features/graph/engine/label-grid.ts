import { overlap, type Box } from "#window/canvas";

/** The side of a cell, in pixels. */
const LABEL_CELL = 48;

function cellsOf({ left, right, top, bottom }: Box): number[] {
  const cells = [];
  for (let x = Math.floor(left / LABEL_CELL); x <= right / LABEL_CELL; x++)
    for (let y = Math.floor(top / LABEL_CELL); y <= bottom / LABEL_CELL; y++)
      cells.push(x * 1024 + y);
  return cells;
}

/** The places that names have taken. A box is compared only with those that share a cell with it. */
export class LabelGrid {
  readonly #cells = new Map<number, Box[]>();

  hits(box: Box): boolean {
    return cellsOf(box).some((cell) => this.#cells.get(cell)?.some((other) => overlap(box, other)));
  }

  add(box: Box): void {
    for (const cell of cellsOf(box)) this.#cells.set(cell, [...(this.#cells.get(cell) ?? []), box]);
  }
}
