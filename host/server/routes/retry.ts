import { Hono } from "hono";
import { ingestRoutes, type IngestResponse } from "#api";
import { planResume, planRetries, startJob, type RetryPlan, type RetryRefusal } from "#intake";
import { messages } from "#language";
import { sourceTitleOf } from "#reading";
import { newId, nowIso, type SqliteStoreImpl } from "#store";
import type { RequestState } from "../authentication.ts";
import { conflict, notFound } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** Records that were not read to their end are read again. */
export const retryApp = new Hono<RequestState>();

mount(retryApp, ingestRoutes.retryMany, async ({ store, userId, body }) => {
  const sourceIds = [...new Set(body.sourceIds)];
  const known = store.sources.getMany(sourceIds);
  const sources = sourceIds.flatMap((sourceId) => known.get(sourceId) ?? []);
  const plan = await planRetries(store, sources);
  const missing = sourceIds
    .filter((sourceId) => !known.has(sourceId))
    .map((filename) => ({ filename, reason: messages(routeMessages).sourceNotFoundShort }));
  noteRetries(store, plan);
  return start(store, userId, plan, missing);
});

mount(retryApp, ingestRoutes.resume, async ({ store, userId }) => {
  const plan = await planResume(store);
  return start(store, userId, plan, [], () => messages(routeMessages).noWaitingRuns);
});

mount(retryApp, ingestRoutes.retry, async ({ store, userId, params: { sourceId } }) => {
  const source = store.sources.get(sourceId);
  if (!source) throw notFound(messages(routeMessages).sourceNotFound(sourceId));
  const plan = await planRetries(store, [source]);
  const [refusal] = plan.refused;
  if (refusal) throw conflict(reasonOf(refusal), detailsOf(refusal), refusal.code);
  noteRetries(store, plan);
  return start(store, userId, plan);
});

/** Starts the job of a plan, which must follow the plan at once. */
function start(
  store: SqliteStoreImpl,
  userId: string,
  { entries, refused }: RetryPlan,
  missing: IngestResponse["rejected"] = [],
  emptyText?: () => string,
): IngestResponse {
  const rejected = [
    ...missing,
    ...refused.map((refusal) => ({
      filename: sourceTitleOf(refusal.source) ?? refusal.source.sourceId,
      reason: reasonOf(refusal),
    })),
  ];
  const { jobId } = startJob(store, userId, entries, 0, rejected.length, emptyText);
  const accepted = entries.map(({ sourceId, title }) => ({ sourceId, title }));
  return { jobId, accepted, duplicates: [], rejected };
}

/** The record's history shows that the user asked again, in the same words whatever the language. */
function noteRetries(store: SqliteStoreImpl, { entries }: RetryPlan): void {
  const capturedAt = nowIso();
  const sources = store.sources.getMany(entries.map(({ sourceId }) => sourceId));
  for (const { sourceId, ingestVia } of sources.values()) {
    const captureId = newId("cap");
    store.sources.addCapture({
      captureId,
      sourceId,
      ingestVia,
      capturedAt,
      note: "重试:重新整理",
    });
  }
}

function reasonOf({ code }: RetryRefusal): string {
  const text = messages(routeMessages);
  if (code === "source_extracting") return text.sourceExtracting;
  return code === "source_already_done" ? text.sourceAlreadyDone : text.sourceTextMissing;
}

function detailsOf({ code, source, extractStatus }: RetryRefusal) {
  return code === "source_text_missing" ? { originStatus: source.originStatus } : { extractStatus };
}
