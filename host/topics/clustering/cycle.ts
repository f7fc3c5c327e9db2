import type { SqliteStoreImpl } from "#store";
import { untilAborted, type ValuesOf } from "#threads";
import type { Rules } from "../hierarchy/rules.ts";
import { topicsThread } from "../topics-thread.ts";
import type { questions } from "../topics-worker.ts";
import type { HierarchyPreview } from "./survey.ts";
import { INPUT_CHANGED } from "./tier-work.ts";

type Known = typeof questions;
type OfCycle = Exclude<keyof Known, "preview" | "shownTopicIds">;
type AfterRunId<Values> = Values extends [string, ...infer Rest] ? Rest : never;

/**
 * The host's side of one reading of the library's members. It takes no lock: it notes the library's revision
 * and refuses to write once somebody else has.
 */
export class Cycle {
  readonly store: SqliteStoreImpl;
  readonly runId: string;
  readonly rules: Rules;
  readonly signal: AbortSignal;
  #revision = -1;

  constructor(store: SqliteStoreImpl, runId: string, rules: Rules, signal: AbortSignal) {
    this.store = store;
    this.runId = runId;
    this.rules = rules;
    this.signal = signal;
  }

  /** Reads the members, and tells whether a pass is due. */
  async begin(): Promise<HierarchyPreview> {
    const preview = await this.ask("beginCycle", this.rules);
    this.#revision = preview.revision;
    return preview;
  }

  async ask<Name extends OfCycle>(
    name: Name,
    ...values: AfterRunId<ValuesOf<Known[Name]>>
  ): Promise<ReturnType<Known[Name]>> {
    this.signal.throwIfAborted();
    const all = [this.runId, ...values] as unknown as ValuesOf<Known[Name]>;
    return untilAborted(topicsThread.ask(this.store, name, ...all), this.signal);
  }

  get isCurrent(): boolean {
    return !this.signal.aborted && this.store.changes.currentRevision() === this.#revision;
  }

  /** Throws when the cycle was stopped, or when what it has read no longer holds. */
  check(): void {
    this.signal.throwIfAborted();
    if (!this.isCurrent) throw new Error(INPUT_CHANGED);
  }

  /** Writes only if the cycle is current; its own writes keep it so. */
  write(work: () => void): void {
    this.check();
    work();
    this.#revision = this.store.changes.currentRevision();
  }

  /** Lets the thread forget the members. A thread that has ended is not started for that. */
  end(): void {
    if (!topicsThread.isRunning(this.store)) return;
    topicsThread.ask(this.store, "endCycle", this.runId).catch(() => {});
  }
}
