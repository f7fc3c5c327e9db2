import { fork, type ChildProcess } from "node:child_process";
import { totalmem } from "node:os";
import { untilAborted } from "#threads";

/** What the reading of one file may take. */
export type ReadingLimits = { ms: number; memoryMb: number };

/** What the host sends: a task, or "next" when it has taken in a portion. */
export type ReaderRequest<Task> = { task: Task; memoryMb: number } | "next";

/** The reader was ended because a file took too much. */
export class LimitPassed extends Error {
  override readonly name = "LimitPassed";
  readonly limit: "time" | "memory";

  constructor(limit: LimitPassed["limit"]) {
    super(`the file reader passed its limit of ${limit}`);
    this.limit = limit;
  }
}

const MB = 2 ** 20;
/** No reader gets more than this share of the computer's memory, in megabytes. */
const MOST_MB = Math.floor((0.75 * totalmem()) / MB);
/** How long a reader waits for the next file, in milliseconds; its memory goes with it. */
const IDLE_MS = 5000;

/** A small file has no reason to take long; a large export or PDF gets more with every megabyte. */
export function limitsFor(bytes: number): ReadingLimits {
  const size = bytes / MB;
  return { ms: 45_000 + 15_000 * size, memoryMb: Math.min(MOST_MB, 1500 + 60 * size) };
}

export type ReadOptions<Portion> = {
  limits: ReadingLimits;
  takeIn?: ((portion: Portion) => void) | undefined;
  signal?: AbortSignal | undefined;
};

/**
 * Runs tasks in child processes, so that no file can end the host, hold it up or keep its memory. Tasks that
 * follow each other share a process; one that is under way makes no other wait.
 */
export class ReaderProcesses<Task, Portion extends object> {
  readonly #script: URL;
  #idle: { child: ChildProcess; timer: NodeJS.Timeout } | undefined;

  constructor(script: URL) {
    this.#script = script;
  }

  async run<Result>(task: Task, { limits, takeIn, signal }: ReadOptions<Portion>): Promise<Result> {
    signal?.throwIfAborted();
    const child = this.#takeIdle() ?? this.#start();
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    const send = (request: ReaderRequest<Task>) => child.send(request, () => {});
    const onMessage = (answer: Portion | { result: Result }) => {
      if ("result" in answer) {
        resolve(answer.result);
      } else {
        takeIn?.(answer);
        send("next");
      }
    };
    // Only a lack of memory ends a reader by a signal: its own watch, the runtime or the system sends it.
    const onExit = (code: number | null) =>
      reject(
        code === null ? new LimitPassed("memory") : new Error(`file reader ended with ${code}`),
      );
    // The timer also keeps the program running, which the process itself does not.
    const timer = setTimeout(() => reject(new LimitPassed("time")), limits.ms);
    child.on("message", onMessage).on("exit", onExit).on("error", reject);
    send({ task, memoryMb: limits.memoryMb });
    try {
      const result = await untilAborted(promise, signal);
      this.#keep(child);
      return result;
    } catch (error) {
      child.kill("SIGKILL");
      throw error;
    } finally {
      clearTimeout(timer);
      child.off("message", onMessage).off("exit", onExit).off("error", reject);
    }
  }

  #start(): ChildProcess {
    const child = fork(this.#script, {
      execArgv: [`--max-old-space-size=${MOST_MB}`],
      serialization: "advanced",
      stdio: ["ignore", "inherit", "inherit", "ipc"],
    });
    // A failure between two tasks concerns nobody.
    child.on("error", () => {});
    child.unref();
    child.channel?.unref();
    return child;
  }

  #takeIdle(): ChildProcess | undefined {
    const idle = this.#idle;
    this.#idle = undefined;
    clearTimeout(idle?.timer);
    return idle?.child.connected ? idle.child : undefined;
  }

  #keep(child: ChildProcess): void {
    const endIdle = () => void this.#takeIdle()?.kill("SIGKILL");
    endIdle();
    this.#idle = { child, timer: setTimeout(endIdle, IDLE_MS).unref() };
  }
}
