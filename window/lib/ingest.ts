import {
  routes,
  type CleanEngine,
  type IngestProgress,
  type IngestResponse,
  type SessionIngestRequest,
  type SessionIngestResponse,
  type SourceExtractStatus,
  type UploadResponse,
} from "#api";
import { isNotFound, api, apiForm } from "./api.ts";
import { lanes } from "./lanes.ts";
import { pause } from "./pause.ts";

/** An upload may take minutes, and the browser opens six connections at most: two leave room for the rest. */
const uploadInTurn = lanes(2);

/** Hands files over to be read through; nothing is kept before the commit. */
export function uploadFiles(files: readonly File[], signal?: AbortSignal): Promise<UploadResponse> {
  const form = new FormData();
  for (const file of files) form.append("files", file, file.name);
  return uploadInTurn(() => apiForm(routes.ingest.upload, form, signal));
}

/** Makes records of an upload; without an engine the default model reads them. */
export function commitUpload(
  uploadId: string,
  engine: CleanEngine | null = null,
): Promise<IngestResponse> {
  const body = engine ? { engine } : {};
  return api(routes.ingest.commit, { params: { uploadId }, body });
}

export function discardUpload(uploadId: string): Promise<{ ok: true }> {
  return api(routes.ingest.discard, { params: { uploadId } });
}

export function retrySource(sourceId: string): Promise<IngestResponse> {
  return api(routes.ingest.retry, { params: { sourceId } });
}

/** One job for every record that can be read again; the others are in `rejected`. */
export function retrySources(sourceIds: string[]): Promise<IngestResponse> {
  return api(routes.ingest.retryMany, { body: { sourceIds } });
}

export function ingestSession(request: SessionIngestRequest): Promise<SessionIngestResponse> {
  return api(routes.ingest.session, { body: request });
}

interface WaitOptions {
  intervalMs?: number;
  signal?: AbortSignal;
  /** Called with every state before the last. */
  onTick?: (progress: IngestProgress) => void;
}

/** Follows a job to its end; null when the server knows it no longer, which is an end too. */
export async function waitForIngest(
  jobId: string,
  { intervalMs = 1000, signal, onTick }: WaitOptions = {},
): Promise<IngestProgress | null> {
  while (true) {
    let progress: IngestProgress;
    try {
      progress = await api(routes.ingest.ingestProgress, { params: { jobId }, signal });
    } catch (error) {
      if (isNotFound(error)) return null;
      throw error;
    }
    if (progress.stage === "done" || progress.stage === "failed") return progress;
    onTick?.(progress);
    await pause(intervalMs);
  }
}

/** Never 100: after the last window the record is still being finished. */
export function progressPercent(
  windows: SourceExtractStatus["windows"] | undefined,
): number | null {
  if (!windows || windows.total <= 1) return null;
  return Math.max(0, Math.min(99, Math.floor((windows.done / windows.total) * 100)));
}

/** The record is being read, and its model can't be reached; it goes on by itself. */
export function isWaitingNetwork(
  record: Pick<SourceExtractStatus, "extractStatus" | "connection"> | null | undefined,
): boolean {
  return record?.extractStatus === "running" && record.connection === "waiting_network";
}
