/**
 * The readers that have the library file open on connections of their own. While one of them reads, the
 * write-ahead log keeps deleted text, and some systems refuse to move the file.
 */
export class Readers {
  readonly #ends = new Set<() => unknown>();

  /** Registers a reader by the function that ends it; returns the way to unregister it. */
  add(end: () => unknown): () => void {
    this.#ends.add(end);
    return () => void this.#ends.delete(end);
  }

  /** Ends all readers, also those that begin meanwhile. No reader is left when this settles. */
  async end(): Promise<void> {
    while (this.#ends.size > 0) {
      const ends = [...this.#ends];
      this.#ends.clear();
      await Promise.allSettled(ends.map((end) => Promise.try(end)));
    }
  }
}
