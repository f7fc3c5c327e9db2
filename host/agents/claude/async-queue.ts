/** Values that one reader takes in the order in which they were pushed, until the queue is ended and empty. */
export class AsyncQueue<Value> implements AsyncIterable<Value> {
  readonly #values: Value[] = [];
  #isEnded = false;
  #wake = () => {};

  push(value: Value): void {
    if (this.#isEnded) return;
    this.#values.push(value);
    this.#wake();
  }

  end(): void {
    this.#isEnded = true;
    this.#wake();
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<Value> {
    while (this.#values.length > 0 || !this.#isEnded) {
      if (this.#values.length > 0) yield this.#values.shift()!;
      else await new Promise<void>((wake) => (this.#wake = wake));
    }
  }
}
