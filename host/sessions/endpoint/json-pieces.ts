import { setImmediate } from "node:timers/promises";

const PIECE = 64 * 1024;

/** The JSON of plain data in pieces. That of a long conversation takes long: others have their turn between. */
export async function* jsonPieces(value: unknown): AsyncGenerator<string> {
  let piece = "";
  for (const part of partsOf(value)) {
    piece += part;
    if (piece.length < PIECE) continue;
    yield piece;
    piece = "";
    // A window on this computer takes all that it is given at once.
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
