/*
 * Serves the user's records: filtered lists and text search, progress, details, the body in pages,
 * and changes of title and tags. Handlers check the request, then let the store or the views do
 * the reading. The list and the body are paged alike: a full page hands out a cursor made from its
 * last item, a shorter one ends the paging. `recordOf` turns an unknown id into a 404, also for
 * other route modules.
 */
import { Hono } from "hono";
import { sourceRoutes } from "#api";
import { messages } from "#language";
import {
  decodeSourceCursor,
  encodeSourceCursor,
  type SourceRecord,
  type SqliteStoreImpl,
} from "#store";
import {
  bodyChunk,
  bodyPage,
  recordActivity,
  recordProgress,
  recordsThread,
  sourceDetail,
  sourceListItems,
} from "#views";
import type { RequestState } from "../authentication.ts";
import { badRequest, notFound } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** The records that the user gave the library. */
export const recordsApp = new Hono<RequestState>();

mount(recordsApp, sourceRoutes.list, async ({ store, query }) => {
  const { limit, before, mediaType, kind, tag, q } = query;
  // Checked before either way of listing, so a malformed cursor is a bad request; the decoded
  // value is not used here.
  if (before) checkCursor(before);
  const wanted = tag ? store.tags.find(tag) : null;
  // Without this return an unknown tag would add no filter below, and the list would show records
  // that lack it.
  if (tag && !wanted) return { items: [], nextCursor: null, total: 0 };
  // A query of nothing but spaces becomes empty and is listed like no query.
  const text = q?.trim();
  const page = { mediaType, kind, before, limit, ...(wanted && { tagIds: [wanted.tagId] }) };
  const { sources, total, isPartial } = text
    ? await recordsThread.ask(store, "matching", { text, page })
    : { ...store.sources.page(page), isPartial: false };
  // With exactly 50 records and a limit of 50, a cursor is still given, and the next page is
  // empty.
  const last = sources.length === limit && sources.at(-1);
  return {
    items: sourceListItems(store, sources),
    nextCursor: last ? encodeSourceCursor(last.capturedAt, last.sourceId) : null,
    total,
    ...(isPartial && { isPartial }),
  };
});

mount(recordsApp, sourceRoutes.activity, ({ store, query }) => recordActivity(store, query.limit));

mount(recordsApp, sourceRoutes.status, ({ store, body }) => recordProgress(store, body.sourceIds));

mount(recordsApp, sourceRoutes.detail, ({ store, params, query }) =>
  sourceDetail(store, recordOf(store, params.sourceId), query.bodyLimit),
);

mount(recordsApp, sourceRoutes.body, ({ store, params, query }) => {
  const source = recordOf(store, params.sourceId);
  const { chunkId, after, limit } = query;
  // A chunk asked for by id wins over `after` and `limit`, which are then ignored.
  if (chunkId) {
    const chunk = bodyChunk(store, source, chunkId);
    if (!chunk) throw notFound(messages(routeMessages).chunkNotInSource(chunkId));
    return { items: [chunk], nextCursor: null };
  }
  const items = bodyPage(store, source, { after, limit });
  const last = items.length === limit && items.at(-1);
  return { items, nextCursor: last ? String(last.ordinal) : null };
});

mount(recordsApp, sourceRoutes.rename, ({ store, params, body }) => {
  const { sourceId } = recordOf(store, params.sourceId);
  // One transaction, so a failure with the tags doesn't leave the title changed alone. An absent
  // field stays as it is, while an empty tag list passes the check and clears the tags.
  store.transaction(() => {
    if (body.title !== undefined) store.sources.rename(sourceId, body.title, "user");
    if (!body.tags) return;
    const tagIds = store.tags.ensure(body.tags).map(({ tagId }) => tagId);
    store.tags.setForSource(sourceId, tagIds, "user");
  });
  return { ok: true };
});

export function recordOf(store: SqliteStoreImpl, sourceId: string): SourceRecord {
  const source = store.sources.get(sourceId);
  if (!source) throw notFound(messages(routeMessages).sourceNotFound(sourceId));
  return source;
}

function checkCursor(cursor: string): void {
  try {
    decodeSourceCursor(cursor);
  } catch {
    throw badRequest(messages(routeMessages).invalidRequest);
  }
}
