/*
 * Starts jobs that read records again: a chosen set, a single record, or whatever `planResume`
 * finds. Each route first gets a plan, then gives it to `start`, which starts the job and builds
 * the answer from the plan's entries and refusals. The set and the resume report refusals inside a
 * normal answer, while the single retry throws its refusal as an HTTP error. Only the two retries
 * leave a note in the history.
 */
import { Hono } from "hono";
import { sourceTitleOf } from "#access";
import { ingestRoutes, type IngestResponse } from "#api";
import { planResume, planRetries, startJob, type RetryPlan, type RetryRefusal } from "#intake";
import { messages } from "#language";
import { newId, nowIso, type SqliteStoreImpl } from "#store";
import type { RequestState } from "../authentication.ts";
import { conflict, HttpError, notFound } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** Records that were not read to their end are read again. */
export const retryApp = new Hono<RequestState>();

mount(retryApp, ingestRoutes.retryMany, async ({ store, userId, body }) => {
  // Repeated ids are dropped and the first order is kept: a, b, a becomes a, b. Ids without a
  // record are left out of the plan and reported as `missing`.
  const sourceIds = [...new Set(body.sourceIds)];
  const known = store.sources.getMany(sourceIds);
  const sources = sourceIds.flatMap((sourceId) => known.get(sourceId) ?? []);
  const plan = await planRetries(store, sources);
  const missing = sourceIds
    .filter((sourceId) => !known.has(sourceId))
    .map((filename) => ({ filename, reason: messages(routeMessages).sourceNotFoundShort }));
  const answer = start(store, userId, plan, missing);
  // Written after the start, so a start that throws leaves no note of a retry.
  noteRetries(store, plan);
  return answer;
});

mount(retryApp, ingestRoutes.resume, async ({ store, userId }) => {
  const plan = await planResume(store);
  // Only this route brings its own text for an empty plan; it is passed as a function and looked
  // up when called.
  return start(store, userId, plan, [], () => messages(routeMessages).noWaitingRuns);
});

mount(retryApp, ingestRoutes.retry, async ({ store, userId, params: { sourceId } }) => {
  const source = store.sources.get(sourceId);
  if (!source) throw notFound(messages(routeMessages).sourceNotFound(sourceId));
  const plan = await planRetries(store, [source]);
  const [refusal] = plan.refused;
  // The plan was made for one record, so the first refusal is the answer, thrown before a job
  // exists.
  if (refusal) throw refusalOf(refusal);
  const answer = start(store, userId, plan);
  noteRetries(store, plan);
  return answer;
});

/** Starts the job of a plan. Nothing may wait between planning and this. */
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
  // The job is given the same number of rejections as the answer lists, missing records included.
  const { jobId } = startJob(store, userId, entries, 0, rejected.length, emptyText);
  const accepted = entries.map(({ sourceId, title }) => ({ sourceId, title }));
  return { jobId, accepted, duplicates: [], rejected };
}

/** The record's history shows that the user asked again, in the same words whatever the language. */
function noteRetries(store: SqliteStoreImpl, { entries }: RetryPlan): void {
  const capturedAt = nowIso();
  // The records are read again because a note also needs their `ingestVia`.
  const sources = store.sources.getMany(entries.map(({ sourceId }) => sourceId));
  for (const { sourceId, ingestVia } of sources.values()) {
    const captureId = newId("cap");
    const note = "重试:重新整理";
    store.sources.addCapture({ captureId, sourceId, ingestVia, capturedAt, note });
  }
}

const REASONS = {
  source_extracting: "sourceExtracting",
  source_already_done: "sourceAlreadyDone",
  source_text_missing: "sourceTextMissing",
  internal: "internal",
} as const;

const reasonOf = ({ code }: RetryRefusal) => messages(routeMessages)[REASONS[code]];

/**
 * An internal failure is a 500 without details. The others are conflicts: a missing text is
 * explained by the state of the original, the rest by the state of extraction.
 */
function refusalOf(refusal: RetryRefusal): HttpError {
  const { code, source, extractStatus } = refusal;
  if (code === "internal") return new HttpError(500, reasonOf(refusal), code);
  const { originStatus } = source;
  const details = code === "source_text_missing" ? { originStatus } : { extractStatus };
  return conflict(reasonOf(refusal), details, code);
}
