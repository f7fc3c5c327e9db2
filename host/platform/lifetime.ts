import { setTimeout as wait } from "node:timers/promises";
import { showErrorBox } from "./error-box.ts";

/** How long quitting waits for whatever hangs, in ms. */
const PATIENCE_MS = 2000;

/** How the program's process ends, and what is closed with it. */
export class Lifetime {
  readonly #closings: (() => unknown)[] = [];
  #closed: Promise<unknown> | undefined;
  /** Brings the program to the front, once it has a window. */
  raise: () => Promise<void> = async () => {};

  constructor() {
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
      process.on(signal, () => void this.quit());
  }

  get isEnding(): boolean {
    return this.#closed !== undefined;
  }

  /** Somebody has started the program again. It fails when this one is ending, and can't be used any more. */
  readonly onSecondStart = async (): Promise<void> => {
    if (this.isEnding) throw new Error("The program is quitting");
    await this.raise();
  };

  /** Has something closed when the program quits, at the same time as everything else. */
  onQuit(close: () => unknown): void {
    this.#closings.push(close);
  }

  /** One Ctrl-C asks several times: the terminal, npm and the start script pass it on, and the browser ends. */
  readonly quit = async (): Promise<never> => {
    this.#closed ??= Promise.race([this.#closeAll(), wait(PATIENCE_MS)]);
    await this.#closed;
    process.exit();
  };

  /** Ends a program that can't go on, and tells the user why, unless they are quitting already. */
  readonly fail = async (title: string, text: string): Promise<never> => {
    if (this.isEnding) await this.quit();
    await showErrorBox(title, text);
    process.exit(1);
  };

  #closeAll(): Promise<unknown> {
    return Promise.allSettled(this.#closings.map((close) => Promise.try(close)));
  }
}
