interface Chunk {
  stream: "stdout" | "stderr";
  text: string;
  bytes: number;
}

/** One end of a program's output, in the order in which it came. */
export class OutputBuffer {
  readonly #chunks: Chunk[] = [];
  readonly #maxBytes: number;
  readonly #keep: "head" | "tail";
  #bytes = 0;
  dropped = 0;

  constructor(maxBytes: number, keep: "head" | "tail") {
    this.#maxBytes = maxBytes;
    this.#keep = keep;
  }

  add(stream: Chunk["stream"], text: string): void {
    const chunk = { stream, text, bytes: Buffer.byteLength(text) };
    if (this.#keep === "head" && this.#bytes >= this.#maxBytes) {
      this.dropped += chunk.bytes;
      return;
    }
    this.#chunks.push(chunk);
    this.#bytes += chunk.bytes;
    while (this.#keep === "tail" && this.#bytes > this.#maxBytes && this.#chunks.length > 1) {
      const { bytes } = this.#chunks.shift()!;
      this.#bytes -= bytes;
      this.dropped += bytes;
    }
  }

  result() {
    const text = (stream?: Chunk["stream"]) =>
      this.#chunks.map((chunk) => (stream && chunk.stream !== stream ? "" : chunk.text)).join("");
    return {
      output: text(),
      stdout: text("stdout"),
      stderr: text("stderr"),
      dropped: this.dropped,
    };
  }
}
