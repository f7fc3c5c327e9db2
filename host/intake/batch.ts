import { setImmediate } from "node:timers/promises";
import { config } from "#configuration";
import { messages } from "#language";
import { emitProcessingFinished } from "#memory";
import type { Run } from "#publishing";
import { addTally, pipelineMessages, zeroTally } from "#records";
import type { SqliteStoreImpl } from "#store";
import type { RunStatus } from "#vocabulary";
import { consolidateBatch } from "./consolidate-batch.ts";
import { holdRun } from "./held-runs.ts";
import type { JobState } from "./job.ts";
import { progressOf, type Activity } from "./job-progress.ts";
import type { IngestQueueEntry } from "./queue-entry.ts";
import { runEntry, type EntryOutcome } from "./run-entry.ts";
import { safely } from "./safely.ts";
import { summaryLine } from "./summary-line.ts";

type BatchRecord = Pick<IngestQueueEntry, "sourceId" | "runId" | "title">;

/** The work of one job: its entries in their order, a few at a time. */
export class Batch {
  readonly #store: SqliteStoreImpl;
  readonly #job: JobState;
  readonly #told: { dupCount: number; rejectedCount: number };
  readonly #records: BatchRecord[];
  /** In reverse order, so that taking the next entry off the end also frees its text. */
  readonly #line: { entry: IngestQueueEntry; letGo: () => void }[];

  readonly #active = new Set<Activity>();
  #done = 0;
  #failures = 0;
  #held = 0;
  #lastError: string | null = null;
  #tally = zeroTally();
  readonly #closing = new AbortController();

  constructor(
    store: SqliteStoreImpl,
    job: JobState,
    entries: readonly IngestQueueEntry[],
    told: { dupCount: number; rejectedCount: number },
  ) {
    this.#store = store;
    this.#job = job;
    this.#told = told;
    this.#records = entries.map(({ sourceId, runId, title }) => ({ sourceId, runId, title }));
    this.#line = entries.map((entry) => ({ entry, letGo: holdRun(entry.runId) })).toReversed();
  }

  /** Takes no further entry: the library closes, and its next opening finds the runs. */
  stop(): void {
    this.#closing.abort();
    for (const { letGo } of this.#line.splice(0)) letGo();
  }

  async run(): Promise<void> {
    // The request that started the job is answered first.
    await setImmediate();
    const width = Math.min(config.KESTRILON_INGEST_CONCURRENCY, this.#records.length);
    await Promise.all(Array.from({ length: width }, () => this.#work()));
    if (!this.#closing.signal.aborted && this.#succeeded > 0) await this.#consolidate();
    if (this.#closing.signal.aborted) return;
    this.#finish();
    await this.#announce();
  }

  async #work(): Promise<void> {
    for (let next = this.#line.pop(); next; next = this.#line.pop()) {
      const { entry, letGo } = next;
      const activity: Activity = { title: entry.title };
      const note = (news: Partial<Activity>) => {
        Object.assign(activity, news);
        this.#refresh();
      };
      this.#active.add(activity);
      this.#refresh();
      const outcome = await runEntry(
        this.#store,
        this.#job.userId,
        entry,
        (transcription) => note({ transcription }),
        (done, total) => note({ part: `${Math.min(done + 1, total)}/${total}` }),
        (isOffline) => note({ isOffline }),
      );
      letGo();
      this.#active.delete(activity);
      this.#account(outcome);
      this.#refresh();
      // Without a model, reading a record involves no wait: thousands in a row would hold the event loop.
      await setImmediate();
    }
  }

  #account(outcome: EntryOutcome): void {
    this.#done++;
    if (outcome.ok === "held") {
      this.#held++;
    } else if (outcome.ok) {
      this.#tally = addTally(this.#tally, outcome.tally);
    } else {
      this.#failures++;
      this.#lastError = outcome.error;
    }
  }

  #refresh(): void {
    Object.assign(this.#job, progressOf(this.#done, this.#records.length, [...this.#active]));
  }

  async #consolidate(): Promise<void> {
    const [done, total] = [this.#done, this.#records.length];
    this.#job.line = () => messages(pipelineMessages).consolidating(done, total);
    const { signal } = this.#closing;
    await consolidateBatch(this.#store, this.#job.jobId, this.#records, signal);
  }

  get #succeeded(): number {
    return this.#records.length - this.#failures - this.#held;
  }

  #finish(): void {
    const tally = this.#tally;
    const counts = {
      ...this.#told,
      failures: this.#failures,
      held: this.#held,
      succeeded: this.#succeeded,
    };
    this.#job.connection = "online";
    this.#job.line = () => summaryLine(tally, counts);
    this.#job.result = tally;
    this.#job.errorMessage = this.#lastError;
    this.#job.stage = this.#failures === this.#records.length ? "failed" : "done";
  }

  /** Tells the host of the records that are still there, each with the present state of its run. */
  async #announce(): Promise<void> {
    const listed: { record: BatchRecord; run: Run }[] = [];
    for (const [index, record] of this.#records.entries()) {
      if (index % 50 === 49) await setImmediate();
      if (this.#closing.signal.aborted) return;
      const run = safely("广播处理结果", () => this.#presentRun(record));
      if (run) listed.push({ record, run });
    }
    if (listed.length === 0) return;
    const count = (status: RunStatus) => listed.filter(({ run }) => run.status === status).length;
    emitProcessingFinished({
      libraryId: this.#store.libraryId,
      jobId: this.#job.jobId,
      total: listed.length,
      succeeded: count("done"),
      failed: count("failed"),
      waiting: count("waiting"),
      sources: listed.map(({ record, run }) => ({
        ...record,
        waitReason: run.status === "waiting" ? (run.params.waitReason ?? null) : null,
      })),
    });
  }

  #presentRun({ runId, sourceId }: BatchRecord): Run | null {
    const run: Run | null = this.#store.runs.getRun(runId);
    return run && run.status !== "cancelled" && this.#store.sources.get(sourceId) ? run : null;
  }
}
