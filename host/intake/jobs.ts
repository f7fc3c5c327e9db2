/*
 * Runs batches of reading in the background and keeps their jobs in one in-memory map that callers
 * can ask later. The same job object goes into the map, to the Batch and back to the caller, so a
 * change made to it is seen by whoever holds it.
 */
import { messages } from "#language";
import { pipelineMessages, zeroTally } from "#records";
import { outsideRequest } from "#requests";
import { newId, type SqliteStoreImpl } from "#store";
import { Batch } from "./batch.ts";
import type { IngestJob, JobState } from "./job.ts";
import type { IngestQueueEntry } from "./queue-entry.ts";
import { summaryLine } from "./summary-line.ts";

const MAX_JOBS = 200;
const jobs = new Map<string, JobState>();

/**
 * Begins to read a batch and returns at once. A run that is listed twice is read once. `dupCount` and
 * `rejectedCount` only appear in the summary; `emptyText` is what a batch without entries says.
 */
export function startJob(
  store: SqliteStoreImpl,
  userId: string,
  entries: readonly IngestQueueEntry[],
  dupCount: number,
  rejectedCount: number,
  emptyText?: () => string,
): IngestJob {
  // For entries of runs A, B, A the map has two keys: A keeps its first place but takes the last
  // entry's value. With a dupCount of 1, the received line then says 3.
  const byRun = new Map(entries.map((entry) => [entry.runId, entry]));
  const received = byRun.size + dupCount;
  const job: JobState = {
    jobId: newId("ingest"),
    userId,
    runIds: [...byRun.keys()],
    stage: "received",
    connection: "online",
    line: () => messages(pipelineMessages).received(received),
    get statusText() {
      return this.line();
    },
    result: null,
    errorMessage: null,
  };
  jobs.set(job.jobId, job);
  // A Map yields its keys in insertion order, so the first is the oldest job. Each call adds one,
  // so dropping one is enough: job 201 pushes out the first.
  const [oldest] = jobs.keys();
  if (jobs.size > MAX_JOBS) jobs.delete(oldest!);

  if (byRun.size > 0) {
    const batch = new Batch(store, job, [...byRun.values()], { dupCount, rejectedCount });
    const forgetClosing = store.onClose(() => {
      batch.stop();
      jobs.delete(job.jobId);
    });
    void outsideRequest(() => batch.run()).finally(forgetClosing);
  } else {
    const counts = { dupCount, rejectedCount, failures: 0, held: 0, succeeded: 0 };
    // No Batch will touch this job, so it is finished before it is returned. The getter of
    // statusText calls the current line, so replacing line changes the text at once.
    job.line = emptyText ?? (() => summaryLine(zeroTally(), counts));
    job.result = zeroTally();
    job.stage = "done";
  }
  return job;
}

export function getJob(jobId: string): IngestJob | null {
  return jobs.get(jobId) ?? null;
}

export function hasActiveJobs(): boolean {
  return [...jobs.values()].some(({ stage }) => stage !== "done" && stage !== "failed");
}
