import { skipToken, useQuery } from "@tanstack/react-query";
import { buildPath, routes, saveFileRoute, type ErrorBody, type QueryOf } from "#api";
import { api, apiForm, buildUrl } from "./api.ts";
import { i18n, localeHeaders } from "./locale.ts";
import { queryKeys } from "./query-keys.ts";
import { getServerInfo, harness } from "./server-info.ts";

/** The address of a record's original. It holds the token, since elements such as `<img>` send no headers. */
export function sourceFileUrl(
  sourceId: string,
  { variant, disposition }: Partial<QueryOf<typeof routes.sources.download>> = {},
): string {
  const { origin, token } = getServerInfo();
  const path = buildPath(routes.sources.download.path, { sourceId });
  return buildUrl(origin, path, { token, variant, disposition });
}

export const sourceThumbUrl = (sourceId: string): string =>
  sourceFileUrl(sourceId, { variant: "thumb", disposition: "inline" });

/** The time that the browser gets to begin a download before its object URL is revoked. */
const RELEASE_MS = 10_000;

/** Saves a file of the library or of a chat into the user's Downloads. */
export async function downloadUrl(url: string, name: string): Promise<void> {
  const response = await fetch(url, { headers: localeHeaders(), cache: "no-store" });
  if (!response.ok) {
    const { error } = (await response.json().catch(() => ({}))) as Partial<ErrorBody>;
    throw new Error(error ?? i18n.t("ui:download.failed", { status: response.status }));
  }
  const href = URL.createObjectURL(await response.blob());
  Object.assign(document.createElement("a"), { href, download: name }).click();
  setTimeout(() => URL.revokeObjectURL(href), RELEASE_MS);
}

/** Saves a file of any size where the user says, and answers that path; null when the user cancels. */
export async function saveFile(suggestedName: string, bytes: Blob): Promise<string | null> {
  const place = await window.kestrilon.chooseSavePlace(suggestedName);
  if (place) await api(saveFileRoute, { params: { ticket: place.ticket }, bytes });
  return place?.path ?? null;
}

export const revealInFolder = (path: string): Promise<void> =>
  window.kestrilon.showItemInFolder(path);

/** A file of a chat's working folder as a file like any other. */
export async function workspaceFileAsFile(
  sessionId: string,
  path: string,
  name: string,
): Promise<File> {
  const bytes = await harness.fetchWorkspaceFile(sessionId, path);
  return new File([bytes], name, { type: bytes.type.split(";", 1)[0] });
}

/** One level of a chat's working folder. */
export function useWorkspaceTree(sessionId: string | null, folder: string, enabled = true) {
  return useQuery({
    queryKey: queryKeys.workspaceTree(sessionId ?? "", folder),
    queryFn: sessionId && enabled ? () => harness.fetchWorkspaceTree(sessionId, folder) : skipToken,
    staleTime: 0,
    retry: false,
  });
}

export const sourcePreview = (sourceId: string, signal?: AbortSignal) =>
  api(routes.sources.preview, { params: { sourceId }, signal });

export function previewUpload(file: File, signal?: AbortSignal) {
  const form = new FormData();
  form.append("file", file, file.name);
  return apiForm(routes.sources.previewUpload, form, signal);
}
