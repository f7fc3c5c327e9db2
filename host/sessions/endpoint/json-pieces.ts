import { setImmediate } from "node:timers/promises";

const PIECE = 64 * 1024;

/** The JSON of plain data in pieces, so that a long conversation doesn't hold the event loop. */
export async function* jsonPieces(value: unknown): AsyncGenerator<string> {
  let piece = "";
  for (const part of partsOf(value)) {
    piece += part;
    if (piece.length < PIECE) continue;
    yield piece;
    piece = "";
    // A reader on this computer is always ready, so `yield` alone would let nothing else run.
    await setImmediate();
  }
  if (piece) yield piece;
}

/** Objects are taken apart down to their lists, and those into their items. */
function* partsOf(value: unknown): Generator<string> {
  if (Array.isArray(value)) {
    yield "[";
    for (const [index, item] of value.entries()) {
      yield (index > 0 ? "," : "") + JSON.stringify(item ?? null);
    }
    yield "]";
  } else if (typeof value === "object" && value !== null) {
    yield "{";
    let separator = "";
    for (const [key, field] of Object.entries(value)) {
      if (field === undefined) continue;
      yield `${separator}${JSON.stringify(key)}:`;
      yield* partsOf(field);
      separator = ",";
    }
    yield "}";
  } else yield JSON.stringify(value);
}
