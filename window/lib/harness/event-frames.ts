/** One message of an event stream. */
export interface Frame {
  id: string | null;
  event: string | null;
  data: string;
}

/** Cuts an arriving event stream into its frames. */
export class SseParser {
  // A long frame arrives in thousands of pieces: only the new one is searched for its end.
  #pieces: string[] = [];
  #endsInBreak = false;

  /** The frames that this chunk completes. */
  push(chunk: string): Frame[] {
    const frames: (Frame | null)[] = [];
    let start = 0;
    if (this.#endsInBreak && chunk.startsWith("\n")) {
      frames.push(this.#take(""));
      start = 1;
    }
    for (let end = chunk.indexOf("\n\n", start); end >= 0; end = chunk.indexOf("\n\n", start)) {
      frames.push(this.#take(chunk.slice(start, end)));
      start = end + 2;
    }
    if (start < chunk.length) {
      this.#pieces.push(chunk.slice(start));
      this.#endsInBreak = chunk.endsWith("\n");
    }
    return frames.filter((frame) => frame !== null);
  }

  #take(end: string): Frame | null {
    const raw = this.#pieces.join("") + end;
    this.#pieces = [];
    this.#endsInBreak = false;
    return parseFrame(raw);
  }
}

/** Null for a frame that says nothing, such as a comment that keeps the connection open. */
function parseFrame(raw: string): Frame | null {
  const frame: Frame = { id: null, event: null, data: "" };
  let hasData = false;
  for (const line of raw.split("\n")) {
    const colon = line.indexOf(":");
    const field = colon < 0 ? line : line.slice(0, colon);
    const value = colon < 0 ? "" : line.slice(colon + (line[colon + 1] === " " ? 2 : 1));
    if (field === "id" || field === "event") frame[field] = value;
    else if (field === "data") {
      frame.data = hasData ? `${frame.data}\n${value}` : value;
      hasData = true;
    }
  }
  return hasData || frame.id !== null || frame.event !== null ? frame : null;
}
