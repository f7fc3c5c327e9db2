import { Hono } from "hono";
import { sourceRoutes, type DeletionImpact, type DeletionMode } from "#api";
import { abortRun, liveRunIds } from "#intake";
import { messages } from "#language";
import { deleteMemorySources, redactSpan } from "#managing";
import { cancelRun } from "#publishing";
import { cleanUpAfterDeletion } from "#records";
import type { SqliteStoreImpl } from "#store";
import { namedImpact, recordsThread } from "#views";
import type { RequestState } from "../authentication.ts";
import { badRequest, notFound } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** Records and passages are removed for good. */
export const deletionApp = new Hono<RequestState>();

/** From so many records on, a deletion must confirm their number. */
const CONFIRMED_FROM = 10;

mount(deletionApp, sourceRoutes.previewDeletion, ({ store, body }) =>
  recordsThread.ask(store, "deletionImpact", body.sourceIds),
);

mount(deletionApp, sourceRoutes.delete, ({ store, body: { sourceIds, mode, confirmCount } }) => {
  const count = sourceIds.length;
  if (count >= CONFIRMED_FROM && confirmCount !== count) {
    const message = messages(routeMessages).deleteCountMismatch(count);
    throw badRequest(message, undefined, "delete_count_mismatch");
  }
  const records = store.sources.getMany(sourceIds);
  const uris = [...records.values()].map(({ uri }) => uri);
  const impact = deleteRecords(store, [...records.keys()], mode);
  return { ...impact, cleanupWarnings: cleanUpAfterDeletion(store, uris) };
});

/** Deletes the records together with their runs, whose calls end at once. */
function deleteRecords(
  store: SqliteStoreImpl,
  sourceIds: string[],
  mode: DeletionMode,
): DeletionImpact {
  const runIds = liveRunIds(store, sourceIds);
  const impact = store.transaction(() => {
    // Provisional memories must not stay provisional for ever. In the other modes they are deleted, which
    // a cancellation would prevent by taking their support away first.
    if (mode === "source_only") for (const runId of runIds) cancelRun(store, runId);
    const preview = store.admin.previewSourceDeletion(sourceIds);
    // Now, while the memories still have their names.
    const named = namedImpact(store, preview);
    deleteMemorySources(store, {
      sourceIds,
      mode: mode === "source_only" ? "keep_structure" : mode,
      reason: "用户删除记录",
      preview,
    });
    return named;
  });
  for (const runId of runIds) abortRun(runId);
  return impact;
}

mount(deletionApp, sourceRoutes.redact, ({ store, params: { sourceId }, body }) => {
  const { chunkId, start, end } = body;
  if (store.chunks.get(chunkId)?.sourceId !== sourceId) {
    throw notFound(messages(routeMessages).chunkNotInSource(chunkId));
  }
  if (end <= start) throw badRequest(messages(routeMessages).redactEmpty);
  const running = store.runs
    .listRunsBySource(sourceId)
    .filter(({ status }) => status === "running");
  redactSpan(store, { kind: "chunk", id: chunkId, start, end });
  // The redaction has failed these runs, whose calls still carry the removed words.
  for (const { runId } of running) abortRun(runId);
  return { ok: true };
});
