import type { IngestJob } from "#intake";
import { onProcessingFinished, type ProcessingFinishedNotice } from "#memory";

/** Waits for a job that has at least one record left in the end, and returns its last notice. */
export function jobEnd({ jobId }: Pick<IngestJob, "jobId">): Promise<ProcessingFinishedNotice> {
  return new Promise((resolve) => {
    const unsubscribe = onProcessingFinished((notice) => {
      if (notice.jobId !== jobId) return;
      unsubscribe();
      resolve(notice);
    });
  });
}
