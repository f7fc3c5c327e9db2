import type { QueryClient } from "@tanstack/react-query";
import { waitForIngest } from "./ingest.ts";
import { queryKeys } from "./query-keys.ts";
import { invalidateAfterIngest, refreshRecordLists } from "./refreshing.ts";
import { Store, useStore } from "./store.ts";

/** The status line of every job under way, in the order in which they began. */
const lines = new Store<ReadonlyMap<string, string>>(new Map());
const tracked = new Set<string>();
/** Stops the polling of all jobs. */
let following = new AbortController();

/** Sets a job's status line; null takes it away. */
export function setIngestProgress(jobId: string, text: string | null): void {
  const next = new Map(lines.get());
  if (text === null) next.delete(jobId);
  else next.set(jobId, text); // A job that is there already keeps its place.
  lines.set(next);
}

/** The status line of the latest job. */
export function useIngestProgress(): string | null {
  return [...useStore(lines).values()].at(-1) ?? null;
}

export function useIngestProgressOf(jobId: string | null): string | null {
  const all = useStore(lines);
  return (jobId !== null && all.get(jobId)) || null;
}

/** Follows a job: shows its progress, and refreshes what it changed. */
export async function trackIngestJob(queryClient: QueryClient, jobId: string): Promise<void> {
  tracked.add(jobId);
  try {
    await waitForIngest(jobId, {
      signal: following.signal,
      onTick({ statusText }) {
        setIngestProgress(jobId, statusText);
        refreshRecordLists(queryClient); // Statuses and details poll by themselves.
      },
    });
  } catch {
    // The server cannot be asked any more: what there is now is shown below.
  }
  setIngestProgress(jobId, null);
  invalidateAfterIngest(queryClient);
  // A job raises its questions about words after its last record is done.
  for (const queryKey of [queryKeys.sourceStatuses(), queryKeys.sourceActivity()])
    void queryClient.invalidateQueries({ queryKey });
}

/** Follows a job that somebody else began, an agent for one; each job once. */
export function ensureIngestTracked(queryClient: QueryClient, jobId: string): void {
  if (!tracked.has(jobId)) void trackIngestJob(queryClient, jobId);
}

/** Stops following the jobs of a library that has been closed. */
export function forgetIngestJobs(): void {
  following.abort();
  following = new AbortController();
  tracked.clear();
  lines.set(new Map());
}
