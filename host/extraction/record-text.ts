import { runWithKeySlot, type AgentEngine } from "#engine";
import { messages } from "#language";
import type { Run } from "#publishing";
import {
  chunkedHashOf,
  contentHashOf,
  loadChunks,
  persistLongText,
  pictureForModel,
  pipelineMessages,
  readBlob,
  tableHeadView,
  writeChunkedHash,
  type PersistedChunk,
} from "#records";
import type { SqliteStoreImpl } from "#store";
import type { TextOrigin } from "#vocabulary";
import { ExtractionFailure, type Attempt } from "./attempt.ts";
import { describeImage, imageBody } from "./model/image.ts";
import type { ExtractRequest } from "./request.ts";
import { textOf } from "./windows/plan.ts";

/** What a run reads. */
export type RecordText = {
  text: string;
  chunks: PersistedChunk[];
  /** The length of the whole record, even where the run reads only what is new in it. */
  length: number;
  view: ExtractRequest["extractView"] | null;
};

export function inferExtractSource({ source }: Pick<ExtractRequest, "source">): "text" | "image" {
  return source === "image" ? "image" : "text";
}

function isRedacted(store: SqliteStoreImpl, sourceId: string): boolean {
  return store.privacy.countRedactions(sourceId) > 0;
}

/** Gives `work` exclusive access to a record's stored text. */
function withText<T>(sourceId: string, work: () => Promise<T>): Promise<T> {
  return runWithKeySlot(`text:${sourceId}`, 1, work);
}

/**
 * The chunks of the record's text. Those that are stored are kept while the text is the same: what was
 * published quotes them by their ids. Whoever comes with the same text meanwhile waits, and finds it stored.
 * Redacted chunks are kept whatever the text is.
 */
function ensureChunks(
  store: SqliteStoreImpl,
  sourceId: string,
  uploadId: string,
  text: string,
  textOrigin?: TextOrigin,
): Promise<PersistedChunk[]> {
  return withText(sourceId, async () => {
    const digest = await contentHashOf(text);
    const source = store.sources.get(sourceId);
    if (source && (chunkedHashOf(source) === digest || isRedacted(store, sourceId))) {
      const chunks = loadChunks(store, sourceId);
      if (chunks.length > 0) return chunks;
    }
    // Until all chunks are stored, the record has neither the old text nor the new one.
    writeChunkedHash(store, sourceId, "");
    const options = { mode: "replace", textOrigin } as const;
    const chunks = await persistLongText(store, sourceId, uploadId, text, options);
    if (chunks[0]?.contentVersion === store.chunks.currentVersion(sourceId)) {
      writeChunkedHash(store, sourceId, digest);
    }
    return chunks;
  });
}

/** Stores a text whose run must wait for a model: its record shows it, and the run finds it ready. */
export async function stageContent(
  store: SqliteStoreImpl,
  sourceId: string,
  uploadId: string,
  text: string,
  textOrigin?: TextOrigin,
): Promise<void> {
  await ensureChunks(store, sourceId, uploadId, text, textOrigin);
}

/**
 * Whether a run reads the stored chunks and needs no original. A redacted record does, because its
 * original still holds the removed words.
 */
export function readsStoredChunks(store: SqliteStoreImpl, run: Run): boolean {
  return isRedacted(store, run.sourceId) || stoppedHalfway(store, run);
}

/**
 * Whether the run had stored its text and windows. Its chunks are then kept, since another release may read
 * the original differently, and another model the image.
 */
function stoppedHalfway(store: SqliteStoreImpl, run: Run): boolean {
  const source = store.sources.get(run.sourceId);
  return (
    source?.contentVersion === run.contentVersion &&
    source.chunkCount > 0 &&
    store.runs.countWindows([run.runId]).size > 0
  );
}

/** Finds or makes the text that the attempt reads, stored as chunks. */
export async function prepareText(
  attempt: Attempt,
  request: ExtractRequest,
  engine: AgentEngine,
): Promise<RecordText> {
  const { store } = attempt;
  const run = attempt.require();
  const { sourceId, contentVersion } = run;
  if (request.session) {
    const chunks = loadChunks(store, sourceId, contentVersion, request.session.cursor);
    const length = store.chunks.textLength(sourceId, contentVersion);
    return { text: textOf(chunks) || contentOf(request), chunks, length, view: null };
  }
  if (readsStoredChunks(store, run)) {
    // Waits for a text that is still being stored.
    const chunks = await withText(sourceId, async () => loadChunks(store, sourceId));
    adoptVersion(attempt, chunks);
    const text = textOf(chunks);
    return { text, chunks, length: text.length, view: viewOf(run, text) };
  }

  const isImage = inferExtractSource(request) === "image";
  const text = isImage ? await readImage(attempt, request, engine) : contentOf(request);
  const origin = isImage ? "image_description" : undefined;
  const chunks = await ensureChunks(store, sourceId, request.uploadId, text, origin);
  adoptVersion(attempt, chunks);
  return { text, chunks, length: text.length, view: request.extractView ?? null };
}

function contentOf({ content }: ExtractRequest): string {
  if (!content) throw new ExtractionFailure("content required when source=text");
  return content;
}

async function readImage(
  attempt: Attempt,
  { imageUri, imageMime = "image/png", filename }: ExtractRequest,
  engine: AgentEngine,
): Promise<string> {
  if (!imageUri) throw new ExtractionFailure("imageUri required when source=image");
  const image = readBlob(imageUri);
  if (!image) throw new ExtractionFailure(messages(pipelineMessages).originalMissing);
  const { bytes, mime } = await pictureForModel(image, imageMime);
  const described = await describeImage(engine, bytes, mime, attempt.signal);
  attempt.require();
  if (described.ok) return imageBody(filename, described.text);
  const { error, unsupported } = described;
  throw new ExtractionFailure(error, unsupported ? "vision_unsupported" : undefined);
}

/** The view of a long table as it was when the run began, cut again from the table's text. */
function viewOf({ params }: Run, text: string): RecordText["view"] {
  const view = params.extractView;
  const head = view && tableHeadView(text, view.rows);
  return head ? { ...view, text: head } : null;
}

/** Moves the run to the version of its chunks; fails when it has published windows, which quote the old one. */
function adoptVersion(attempt: Attempt, chunks: readonly PersistedChunk[]): void {
  const { store, runId } = attempt;
  const { contentVersion } = attempt.require();
  const version = chunks[0]?.contentVersion ?? contentVersion;
  if (version === contentVersion) return;
  if (store.runs.listWindows(runId).some(({ status }) => status === "published")) {
    throw new ExtractionFailure(messages(pipelineMessages).textChanged);
  }
  store.runs.updateRun(runId, { contentVersion: version });
}
