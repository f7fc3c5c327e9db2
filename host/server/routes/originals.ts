/*
 * Sends the file behind a record, whole, in part or as a thumbnail, and builds previews of stored
 * and of newly uploaded files. Whatever reads a stored file first asks `originalOf` for its path;
 * that looks at the disk, keeps the record's `originStatus` up to date and throws a 409 when there
 * is nothing to send. An upload is previewed from temporary files and leaves no record.
 */
import { statSync } from "node:fs";
import { Hono } from "hono";
import { archiveNameOf, sourceRoutes } from "#api";
import { messages } from "#language";
import { blobPath, buildPreview, displayTitle, thumbOf } from "#records";
import { fileAnswer } from "#requests";
import type { SourceRecord, SqliteStoreImpl } from "#store";
import type { RequestState } from "../authentication.ts";
import { badRequest, conflict } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";
import { receiveFiles } from "../receive-files.ts";
import { recordOf } from "./records.ts";

/** The files that records came in. */
export const originalsApp = new Hono<RequestState>();

mount(originalsApp, sourceRoutes.download, ({ store, params, query, c }) => {
  const source = recordOf(store, params.sourceId);
  const original = originalOf(store, source);
  const thumb = query.variant === "thumb" ? thumbOf(original) : null;
  // Without a thumbnail the original is sent, with its own type and size.
  const path = thumb ?? original;
  // The type is told for inline display alone; a download goes out as plain bytes.
  const ownType = query.disposition === "inline" ? (source.mime ?? "") : "";
  return fileAnswer(path, {
    name: source.originalFilename ?? displayTitle(source),
    type: thumb ? "image/jpeg" : ownType,
    size: statSync(path).size,
    cacheControl: "no-store",
    disposition: query.disposition,
    range: c.req.header("range"),
  });
});

mount(originalsApp, sourceRoutes.preview, async ({ store, params, c }) => {
  const source = recordOf(store, params.sourceId);
  const { uri, originalFilename } = source;
  const name = originalFilename ?? uri ?? "";
  // A name such as "export.zip#1" differs from its archive's name, which marks a record as one
  // entry of an export. Records of an ordinary file that share an address are not treated as
  // neighbours.
  const siblings = uri && archiveNameOf(name) !== name ? store.sources.listByUri(uri) : [];
  // A single entry is previewed like any other file. The list of several is made from the records,
  // without looking at the disk.
  if (siblings.length > 1) {
    const segments = siblings.map((sibling) => {
      const { sourceId, capturedAt } = sibling;
      return { sourceId, title: displayTitle(sibling), capturedAt };
    });
    return { kind: "segments" as const, segments };
  }
  return json(
    await buildPreview({ name, mime: "", path: originalOf(store, source) }, c.req.raw.signal),
  );
});

mount(originalsApp, sourceRoutes.previewUpload, async ({ c }) => {
  const { files, remove } = await receiveFiles(c.req.raw);
  try {
    const [file] = files;
    if (!file) throw badRequest(messages(routeMessages).noFiles);
    // Awaited inside the try, so the files are removed after the preview has been built from them.
    return json(await buildPreview(file, c.req.raw.signal));
  } finally {
    await remove();
  }
});

function json(text: Uint8Array<ArrayBuffer>): Response {
  return new Response(text, { headers: { "content-type": "application/json" } });
}

/** Where a record's file lies. Also notes that it is gone from there, or back. */
function originalOf(store: SqliteStoreImpl, source: SourceRecord): string {
  const { sourceId, originStatus, uri } = source;
  // Any other status, such as "corrupted", is neither checked nor overwritten.
  const isLookedFor = originStatus === "intact" || originStatus === "pending_reconnect";
  if (!uri || !isLookedFor) throw unavailable(originStatus);
  const path = blobPath(uri);
  const isThere = statSync(path, { throwIfNoEntry: false }) !== undefined;
  const found = isThere ? "intact" : "pending_reconnect";
  // Writes when the status changes, not on each request.
  if (found !== originStatus) store.sources.update(sourceId, { originStatus: found });
  if (isThere) return path;
  // This is still the status from before the look at the disk. An "intact" original has just been
  // found missing; one that was already awaited is merely unavailable.
  if (originStatus !== "intact") throw unavailable(originStatus);
  const text = messages(routeMessages).originalMissing;
  throw conflict(text, { originStatus: found }, "original_missing");
}

function unavailable(originStatus: SourceRecord["originStatus"]) {
  const text = messages(routeMessages).originalUnavailable;
  return conflict(text, { originStatus }, "original_unavailable");
}
