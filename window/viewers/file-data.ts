import { keepPreviousData, useQuery } from "@tanstack/react-query";
import type { ErrorBody, SourcePreview } from "#api";
import { FILES_ROUTE } from "#harness";
import { decodeText } from "#text";
import {
  errorTextFor,
  formatFileRef,
  i18n,
  localeHeaders,
  previewUpload,
  queryKeys,
  sourcePreview,
} from "#window/lib";
import type { FileTarget } from "./target.ts";

/** How long a stored file is not read again. A file of a working folder may change at any time. */
const FRESH_MS = 300_000;
/** The most bytes of a text that are read; a log of some gigabytes would kill the window. */
export const TEXT_LIMIT = 20 * 2 ** 20;

/** The user's text for what the server said about a file: one of its codes, or already a sentence. */
export const fileErrorText = (said: string): string => errorTextFor(said) ?? said;

/** The file's bytes can't be had; the message is for the user. */
export class UnreadFileError extends Error {
  override readonly name = "UnreadFileError";
}

/** The successful answer, or an `UnreadFileError`; `what` names the reading in its message. */
export async function fetchOk(url: string, signal: AbortSignal, what: string): Promise<Response> {
  const response = await fetch(url, { headers: localeHeaders(), cache: "no-store", signal });
  if (response.ok) return response;
  const body = (await response.json().catch(() => null)) as Partial<ErrorBody> | null;
  const { status } = response;
  throw new UnreadFileError(
    body?.error ? fileErrorText(body.error) : i18n.t("files:files.readFailed", { what, status }),
  );
}

export interface FileText {
  text: string;
  /** The file goes on beyond `TEXT_LIMIT`. */
  isCut: boolean;
}

/** Reads an answer's text up to `limit` bytes, and drops the connection there. */
export async function readText({ body }: Response, limit = TEXT_LIMIT): Promise<FileText> {
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  for await (const part of body ?? []) {
    parts.push(part);
    size += part.length;
    if (size > limit) break;
  }
  const bytes = new Uint8Array(Math.min(size, limit));
  let at = 0;
  for (const part of parts) {
    bytes.set(part.subarray(0, bytes.length - at), at);
    at += part.length;
  }
  const isCut = size > limit;
  return { text: decodeText(bytes, { isCut }), isCut };
}

export function useFileText(url: string) {
  return useQuery({
    queryKey: queryKeys.fileText(url),
    queryFn: async ({ signal }) =>
      readText(await fetchOk(url, signal, i18n.t("files:files.readOriginal"))),
    staleTime: url.includes(`/harness${FILES_ROUTE}/`) ? 0 : FRESH_MS,
    gcTime: FRESH_MS,
    // A file that an agent has changed is shown as it was until it is read.
    placeholderData: keepPreviousData,
  });
}

async function previewOf(
  { ref, url, name, mime }: FileTarget,
  signal: AbortSignal,
): Promise<SourcePreview> {
  if (ref.kind === "source") return sourcePreview(ref.sourceId, signal);
  if (!url) throw new Error(i18n.t("files:files.attachmentNoOriginal"));
  const response = await fetchOk(url, signal, i18n.t("files:files.readAttachment"));
  return previewUpload(new File([await response.blob()], name, { type: mime ?? "" }), signal);
}

/** What the server makes of a file that the window can't draw by itself. */
export function useFilePreview(target: FileTarget, enabled = true) {
  return useQuery({
    queryKey: [...queryKeys.filePreview(formatFileRef(target.ref)), target.url],
    queryFn: ({ signal }) => previewOf(target, signal),
    staleTime: target.ref.kind === "output" ? 0 : FRESH_MS,
    // Comparing a hundred thousand rows with the last answer would hold the window.
    structuralSharing: false,
    placeholderData: keepPreviousData,
    enabled,
  });
}
