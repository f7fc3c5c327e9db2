import { conflict, HttpError } from "../http-error.ts";

/** Keeps the operations of outside tools apart from the clearing and the closing of a library. */
export class OutsideCalls {
  readonly #isMaintained: () => boolean;
  readonly #running = new Set<Promise<unknown>>();
  #isWiping = false;
  #isOpen = true;

  constructor(isMaintained = () => false) {
    this.#isMaintained = isMaintained;
  }

  get isBusy(): boolean {
    return this.#running.size > 0;
  }

  readonly run = async <Result>(operation: () => Result | Promise<Result>): Promise<Result> => {
    if (!this.#isOpen || this.#isWiping || this.#isMaintained()) {
      const message = "The Kestrilon library is being switched or maintained.";
      throw new HttpError(503, message, "external_busy");
    }
    const result = Promise.try(operation);
    this.#running.add(result);
    try {
      return await result;
    } finally {
      this.#running.delete(result);
    }
  };

  /** Clears the library once the operations under way have ended, and lets none begin meanwhile. */
  async wipe<Result>(clear: () => Result | Promise<Result>): Promise<Result> {
    if (this.#isWiping) throw conflict("The library is being cleared.", undefined, "external_busy");
    this.#isWiping = true;
    try {
      await Promise.allSettled(this.#running);
      return await clear();
    } finally {
      this.#isWiping = false;
    }
  }

  /** Lets none begin any more; settles when those under way have ended. */
  async close(): Promise<void> {
    this.#isOpen = false;
    await Promise.allSettled(this.#running);
  }
}
