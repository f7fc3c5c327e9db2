import { Hono } from "hono";
import { ingestRoutes } from "#api";
import { commitUpload, discardUpload, parkUpload, stageFiles } from "#intake";
import { messages } from "#language";
import type { RequestState } from "../authentication.ts";
import { badRequest, notFound, type HttpError } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";
import { receiveFiles } from "../receive-files.ts";

/** Files come in two steps: the user sees what they would bring, then commits or discards them. */
export const uploadApp = new Hono<RequestState>();

mount(uploadApp, ingestRoutes.upload, async ({ store, userId, c }) => {
  const { files, remove } = await receiveFiles(c.req.raw);
  try {
    if (files.length === 0) throw badRequest(messages(routeMessages).noFiles);
    const staging = await stageFiles(store, files, c.req.raw.signal);
    const { items, duplicates, rejected, calls } = staging;
    return {
      uploadId: parkUpload(store, userId, staging),
      items,
      duplicates,
      rejected,
      totalSegments: items.reduce((sum, { segments }) => sum + segments, 0),
      totalCalls: calls,
    };
  } finally {
    await remove();
  }
});

mount(uploadApp, ingestRoutes.commit, async ({ store, userId, params, body }) => {
  const committed = await commitUpload(store, userId, params.uploadId, body.engine);
  if (!committed) throw expired();
  const { job, accepted, duplicates, rejected } = committed;
  return { jobId: job.jobId, accepted, duplicates, rejected };
});

mount(uploadApp, ingestRoutes.discard, ({ store, userId, params }) => {
  if (!discardUpload(store, userId, params.uploadId)) throw expired();
  return { ok: true };
});

function expired(): HttpError {
  return notFound(messages(routeMessages).uploadExpired, "upload_expired");
}
