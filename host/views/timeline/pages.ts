/*
 * Reads one page of memories from the store and shapes its items, as bound ones or as intervals.
 * Both exported functions go through `readPage`, which packs the store's cursor together with a
 * hash of the query and takes it back only for a query with the same hash.
 */
import { hash } from "node:crypto";
import { z } from "zod";
import type { AnswerOf, CheckedQuery, timelineRoutes } from "#api";
import { parseJson, type MemoryListQuery, type SqliteStoreImpl } from "#store";
import { timelineItems } from "./items.ts";

type List = typeof timelineRoutes.list;
type Intervals = typeof timelineRoutes.intervals;

/** A page of the axis or of the memories without a sure time. Null when the cursor is not of this query. */
export function listPage(store: SqliteStoreImpl, query: CheckedQuery<List>): AnswerOf<List> | null {
  const page = readPage(store, query, [query.mode, query.zoom, query.from, query.to]);
  return page && { ...page, items: page.items.map(timelineItems(store).bound) };
}

/** The same for the memories that lasted. */
export function intervalPage(
  store: SqliteStoreImpl,
  query: CheckedQuery<Intervals>,
): AnswerOf<Intervals> | null {
  const page = readPage(store, { ...query, mode: "interval" }, ["interval", query.from, query.to]);
  if (!page) return null;
  const items = page.items.map(timelineItems(store).interval);
  // The defaults stand before `...page`, so a value that the store's page brings replaces them.
  return { earliest: null, latest: null, ongoingCount: 0, ...page, items };
}

const TimelineCursor = z.object({
  sortKey: z.number(),
  eventId: z.string().min(1).max(300),
  /** Identifies the query that the cursor belongs to. */
  scope: z.string(),
});

function readPage(
  store: SqliteStoreImpl,
  { cursor: text, ...query }: Omit<MemoryListQuery, "cursor"> & { cursor?: string | undefined },
  naming: (string | undefined)[],
) {
  // JSON writes an undefined part as null in its place, so a query with only `from` and one with
  // only `to` get different hashes. What the caller leaves out of `naming` may change between
  // pages.
  const scope = hash("sha256", JSON.stringify(naming));
  const cursor = text ? decodeTimelineCursor(text) : undefined;
  // Text that can't be decoded gives no cursor and thus no scope, so it ends in null just like a
  // cursor of another query.
  if (text && cursor?.scope !== scope) return null;
  const { nextCursor, ...page } = store.memory.listPage({ ...query, cursor });
  const next = nextCursor && Buffer.from(JSON.stringify({ ...nextCursor, scope }));
  return { ...page, nextCursor: next && next.toString("base64url") };
}

function decodeTimelineCursor(text: string) {
  return TimelineCursor.safeParse(parseJson(Buffer.from(text, "base64url").toString(), null)).data;
}
