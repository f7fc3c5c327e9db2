import { setTimeout } from "node:timers/promises";
import { TransientModelError, type AgentEngine, type CallTrace } from "#engine";
import { messages } from "#language";
import { pipelineMessages } from "#records";

const LONGEST_WAIT_MS = 30_000;

export type RecoveryOptions = {
  signal?: AbortSignal | undefined;
  /** True while a call waits for the connection to come back, false when the call is over. */
  onConnection?: ((waiting: boolean) => void) | undefined;
  /** The first wait; each of the next four is twice as long as the one before. */
  delayMs?: number;
  /** What the calls are for. */
  trace?: CallTrace;
};

/**
 * The engine with calls that are retried after every temporary failure, until they succeed or are
 * cancelled.
 */
export function withEngineRecovery(engine: AgentEngine, options: RecoveryOptions): AgentEngine {
  const { signal, onConnection, delayMs = 3000, trace } = options;

  async function recovering<T>(call: () => Promise<T>): Promise<T> {
    try {
      for (let waits = 0; ; waits++) {
        if (signal?.aborted) throw cancelled();
        try {
          const answer = await call();
          if (signal?.aborted) throw cancelled();
          return answer;
        } catch (error) {
          if (signal?.aborted || !(error instanceof TransientModelError)) throw error;
        }
        onConnection?.(true);
        const wait = Math.min(delayMs * 2 ** Math.min(waits, 4), LONGEST_WAIT_MS);
        await setTimeout(wait, undefined, { signal }).catch(() => {
          throw cancelled();
        });
      }
    } finally {
      onConnection?.(false);
    }
  }

  const recovered: AgentEngine = {
    ...engine,
    generateObject: (input) => recovering(() => engine.generateObject({ trace, ...input })),
  };
  if (engine.describeImage) {
    recovered.describeImage = (input) =>
      recovering(() => engine.describeImage!({ trace, ...input }));
  }
  return recovered;
}

function cancelled(): Error {
  return Object.assign(new Error(messages(pipelineMessages).stopped), { name: "AbortError" });
}
