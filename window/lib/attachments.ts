import type { IngestResponse } from "#api";
import type { Attachment, IngestAttachment, IngestOrigin } from "#harness";
import { harness } from "./server-info.ts";

/** A chat's attachment as a file like any other. */
export async function attachmentAsFile(
  sessionId: string,
  { id, name, mime }: Attachment,
): Promise<File> {
  return new File([await harness.fetchAttachment(sessionId, id)], name, { type: mime });
}

/** What came of files that were handed over; without a job when none of them could be read. */
export type IngestOutcome = Omit<IngestResponse, "jobId"> & { jobId: string | null };

/** Puts a card into a chat that follows how records are read. */
export async function attachIngest(
  sessionId: string,
  origin: IngestOrigin,
  title: string,
  { jobId, accepted, duplicates, rejected }: IngestOutcome,
  extra: { note?: string | null; attachments?: IngestAttachment[] } = {},
): Promise<void> {
  await harness.rpc("session/ingest", {
    sessionId,
    origin,
    title,
    jobId,
    sources: accepted,
    duplicates,
    rejected,
    ...extra,
  });
}
