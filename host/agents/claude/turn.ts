import type { SDKMessage, SDKResultMessage } from "@anthropic-ai/claude-agent-sdk";
import type { ItemId, RunId } from "#harness";
import { settlesWithin, type RunRequest, type SessionSink } from "#sessions";
import type { ClaudeProcess, Content } from "./process.ts";
import type { CostMeter } from "./results.ts";
import { Steering } from "./steering.ts";
import { Translation } from "./translation.ts";

/** How long Claude Code may take to answer an interrupt. One sent right behind a message gets no answer. */
const INTERRUPT_GRACE_MS = 3000;

/** A process with the meter of its conversation. */
export interface Live {
  process: ClaudeProcess;
  costs: CostMeter;
}

/** One run on Claude Code: the user's message, and the further turns that steering messages start. */
export class Turn {
  readonly runId: RunId;
  readonly steering = new Steering((content) => this.#live?.process.send(content));
  readonly #signal: AbortSignal;
  readonly #translation: Translation;
  readonly #graceMs: number;
  /** Resolves to the failure, or to null. */
  readonly #outcome = Promise.withResolvers<Error | null>();
  /** Set from the first message to the last result. */
  #live: Live | null = null;

  constructor({ runId, signal }: RunRequest, sink: SessionSink, graceMs = INTERRUPT_GRACE_MS) {
    this.runId = runId;
    this.#signal = signal;
    this.#translation = new Translation(runId, sink);
    this.#graceMs = graceMs;
  }

  async carryOut(live: Live, content: Content, itemId: ItemId | null): Promise<void> {
    if (this.#signal.aborted) return;
    const { process } = live;
    const outcome = Promise.race([this.#outcome.promise, process.ended]);
    const interrupt = async () => {
      process.interrupt();
      if (!(await settlesWithin(outcome, this.#graceMs))) process.kill();
    };
    const onAbort = () => void interrupt();
    this.#signal.addEventListener("abort", onAbort);
    this.#live = live;
    process.send(content, itemId);
    const failure = await outcome;
    this.#signal.removeEventListener("abort", onAbort);
    this.#translation.end();
    if (failure) throw failure;
  }

  handle(message: SDKMessage): void {
    if (!this.#live) return;
    if (!this.#signal.aborted) this.steering.follow(message);
    if (message.type === "result") this.#result(message, this.#live);
    else this.#translation.add(message);
  }

  #result(result: SDKResultMessage, { process, costs }: Live): void {
    const failure = this.#translation.result(result, costs.take(result.total_cost_usd));
    const hasQueued = (result.queued_turn_count ?? 0) > 0;
    const isStopped = this.#signal.aborted;
    if (!failure && !isStopped && (hasQueued || this.steering.deliver())) return;
    this.#live = null;
    this.#outcome.resolve(failure ? new Error(failure) : null);
    // What Claude Code still holds would start a turn that nobody sees; it comes again as the next run.
    if (hasQueued || (!isStopped && this.steering.isInFlight)) process.kill();
  }
}
