import { readFile, stat } from "node:fs/promises";
import { fileKindOf } from "#api";
import { config } from "#configuration";
import { currentLocale, messages, type Locale } from "#language";
import { messageOf } from "#text";
import { extensionOf } from "./file-names.ts";
import { mediaDoc, typeRefusal } from "./file-types.ts";
import { pipelineMessages } from "../messages.ts";
import { type ParsedDoc, parseFile, type ParseResult, type ParseSettings } from "./parse-file.ts";
import { type FilePreview, previewReader } from "./preview.ts";
import { LimitPassed, limitsFor, ReaderProcesses, type ReadOptions } from "./reader-process.ts";

/** A file in memory, or on the disk: then only its reader loads it. */
export type UploadFile = { name: string; mime: string } & (
  | { bytes: Uint8Array }
  | { path: string }
);

type StoredFile = Extract<UploadFile, { path: string }>;

export type FileTask =
  | { kind: "parse" | "preview"; file: UploadFile; settings: ParseSettings; locale: Locale }
  | { kind: "duration"; file: StoredFile };

/** Documents arrive in portions; `text` goes on with the last document. */
export type FilePortion = { docs: ParsedDoc[] } | { text: string };

const readers = new ReaderProcesses<FileTask, FilePortion>(
  new URL("./file-worker.ts", import.meta.url),
);

/** Up to this many bytes a plain text is read in the host. */
const SMALL = 100_000;

/** The texts of a file, or the reason why there are none. Only small plain texts are read on the event loop. */
export async function parseUpload(file: UploadFile, signal?: AbortSignal): Promise<ParseResult> {
  const media = mediaDoc(file.name);
  if (media) return { ok: true, docs: media };
  const reason = typeRefusal(file.name, file.mime);
  if (reason !== null) return { ok: false, reason };
  const settings = parseSettings();
  try {
    const bytes = await smallText(file);
    if (bytes) return await parseFile({ ...file, bytes }, settings);
    const docs: ParsedDoc[] = [];
    const task: FileTask = { kind: "parse", file, settings, locale: currentLocale() };
    const result = await runTask<ParseResult>(task, {
      signal,
      takeIn(portion) {
        if ("docs" in portion) docs.push(...portion.docs);
        else docs.at(-1)!.text += portion.text;
      },
    });
    return result.ok ? { ok: true, docs } : result;
  } catch (error) {
    signal?.throwIfAborted();
    const text = messages(pipelineMessages);
    const passed =
      error instanceof LimitPassed && { time: text.tooSlow, memory: text.outOfMemory }[error.limit];
    return { ok: false, reason: passed || text.parseFailed(messageOf(error)) };
  }
}

async function smallText(file: UploadFile): Promise<Uint8Array | null> {
  if (fileKindOf(extensionOf(file.name))?.packed) return null;
  if ("bytes" in file) return file.bytes.length <= SMALL ? file.bytes : null;
  return (await stat(file.path)).size <= SMALL ? readFile(file.path) : null;
}

/**
 * The file pane's view of an original: tables as rows, a Word document as HTML. It comes as the JSON text
 * of a `FilePreview`, as a table may have millions of cells. A failed reader throws.
 */
export async function buildPreview(
  file: UploadFile,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  const none: FilePreview = { kind: "none" };
  if (!previewReader(file.name)) return new TextEncoder().encode(JSON.stringify(none));
  return runTask(
    { kind: "preview", file, settings: parseSettings(), locale: currentLocale() },
    { signal },
  );
}

/** How long a recording lasts, in whole milliseconds; null when that can't be told. Never fails. */
export async function probeDurationMs(
  file: StoredFile,
  signal?: AbortSignal,
): Promise<number | null> {
  const seconds = await runTask<number>({ kind: "duration", file }, { signal }).catch(() => 0);
  return Number.isFinite(seconds) && seconds > 0 ? Math.round(seconds * 1000) : null;
}

function parseSettings(): ParseSettings {
  return {
    tableRows: config.KESTRILON_EXTRACT_TABLE_ROWS,
    pdfAssets: config.KESTRILON_PDFJS_ASSETS_DIR,
  };
}

async function runTask<Result>(
  task: FileTask,
  options: Omit<ReadOptions<FilePortion>, "limits">,
): Promise<Result> {
  const { file } = task;
  const size = "bytes" in file ? file.bytes.length : (await stat(file.path)).size;
  return readers.run(task, { ...options, limits: limitsFor(size) });
}
