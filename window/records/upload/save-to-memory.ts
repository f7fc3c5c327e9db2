import type { CleanEngine, IngestResponse, UploadResponse } from "#api";
import {
  ApiError,
  attachIngest,
  commitUpload,
  discardUpload,
  errorText,
  formatDuration,
  harness,
  i18n,
  isOffline,
  openLibraryId,
  queryClient,
  queryKeys,
  trackIngestJob,
  uploadFiles,
  type IngestOutcome,
} from "#window/lib";
import { confirm, toast } from "#window/ui";
import {
  followsDefaultModel,
  ingestAttachments,
  ingestTitle,
  outcomeOf,
  rejectedLine,
  type FileOrigins,
} from "./ingest-texts.ts";

export interface SaveOptions extends FileOrigins {
  /** Reads the files; null leaves that to the default model. */
  engine: CleanEngine | null;
  /** The chat that shows the card, as it was when the user acted. */
  sessionId: string | null;
  /** Makes a chat for the card when there was none; null when there can be none. */
  createSession: () => Promise<string | null>;
  /** Nothing would read the files: the user has been told, and must choose a model. */
  onModelMissing: () => void;
  /** Shown in place of the title; no agent reads it. */
  note?: string;
  /** The files were in the chat already. */
  saving?: boolean;
  /** For each file, in order, the chat that it came from; each chat gets a card of its own files. */
  chatIds?: readonly string[];
}

/** The user is asked before more model calls than this. */
const CALLS_WITHOUT_QUESTION = 20;

/** Says what is missing when no model would read the files. */
async function isModelMissing(engine: CleanEngine | null): Promise<boolean> {
  if (!followsDefaultModel(engine)) return false;
  const { effectiveDefaultModel, defaultModelStale } = await harness.rpc("prefs/get");
  if (effectiveDefaultModel !== null) return false;
  toast(
    i18n.t(defaultModelStale ? "upload:upload.defaultModelStale" : "upload:upload.needModel"),
    "error",
    6000,
  );
  return true;
}

async function isWanted({ totalCalls, totalSegments }: UploadResponse): Promise<boolean> {
  if (totalCalls <= CALLS_WITHOUT_QUESTION) return true;
  const isLong = totalCalls > totalSegments;
  const duration = formatDuration(totalCalls * 60);
  return confirm({
    tone: "primary",
    title: isLong
      ? i18n.t("upload:upload.longTitle", { count: totalCalls })
      : i18n.t("upload:upload.segmentsTitle", { count: totalSegments }),
    description: isLong
      ? i18n.t("upload:upload.longDesc", { duration })
      : i18n.t("upload:upload.segmentsDesc"),
    confirmText: i18n.t("upload:upload.start"),
  });
}

function tellLeftOut({ rejected, duplicates }: UploadResponse): void {
  if (rejected.length) toast(rejectedLine(rejected), "error", 6000);
  const count = duplicates.length;
  if (count) toast(i18n.t("upload:upload.duplicates", { count }));
}

function followJob({ jobId, accepted }: IngestResponse, hasModel: boolean): void {
  void queryClient.invalidateQueries({ queryKey: queryKeys.sourcesRoot() });
  void trackIngestJob(queryClient, jobId);
  const count = accepted.length;
  // The host itself notifies the user of records that wait for a model.
  if (!count || !hasModel) return;
  toast(
    isOffline() ? i18n.t("ui:network.savedOffline") : i18n.t("upload:upload.accepted", { count }),
  );
}

/** Makes records of files, with or without a model to read them. Null when the user thought better of it. */
export async function commitFiles(
  files: readonly File[],
  engine: CleanEngine | null,
  hasModel = true,
): Promise<IngestOutcome | null> {
  const library = openLibraryId();
  const upload = await uploadFiles(files);
  tellLeftOut(upload);
  if (!(await isWanted(upload))) {
    // Left alone, it expires.
    await discardUpload(upload.uploadId).catch(() => {});
    toast(i18n.t("upload:upload.cancelled"));
    return null;
  }
  if (!upload.totalSegments && !upload.duplicates.length)
    return { jobId: null, accepted: [], duplicates: [], rejected: upload.rejected };

  const job = await commitUpload(upload.uploadId, engine).catch(async (error: unknown) => {
    const isExpired = error instanceof ApiError && error.code === "upload_expired";
    // Another library doesn't know the upload either, and must not get its files.
    if (!isExpired || openLibraryId() !== library) throw error;
    // The question stood open for too long; it needn't be asked again.
    return commitUpload((await uploadFiles(files)).uploadId, engine);
  });
  followJob(job, hasModel);
  return job;
}

/** Puts a card of the files into the chat, or one into each chat that files came from. */
async function writeCards(files: readonly File[], outcome: IngestOutcome, options: SaveOptions) {
  const { chatIds, saving } = options;
  const note = options.note?.trim() || null;
  const entries = ingestAttachments(files, [...outcome.accepted, ...outcome.duplicates], options);
  for (const chatId of new Set(chatIds ?? [options.sessionId ?? (await options.createSession())])) {
    if (!chatId) continue;
    const isOwn = (_: unknown, index: number) => !chatIds || chatIds[index] === chatId;
    const attachments = entries.filter(isOwn);
    const shown = chatIds ? outcomeOf(attachments, outcome) : outcome;
    await attachIngest(chatId, "upload", ingestTitle(files.filter(isOwn), saving), shown, {
      note,
      attachments,
    });
  }
}

/**
 * Makes records of files and puts a card that follows them into a chat. Failures are told here.
 * False means that nothing was kept, so that the files are still the caller's.
 */
export async function saveToMemory(files: readonly File[], options: SaveOptions): Promise<boolean> {
  const { engine } = options;
  let outcome: IngestOutcome | null = null;
  try {
    if (!files.length) return false;
    if (await isModelMissing(engine)) {
      options.onModelMissing();
      return false;
    }
    outcome = await commitFiles(files, engine);
    if (outcome) await writeCards(files, outcome, options);
  } catch (error) {
    toast(errorText(error), "error", 6000);
  }
  return outcome !== null;
}
