/*
 * Counts what can be exported, and streams the export itself as one JSON answer. The export is
 * read from a snapshot, so changes made while it is being sent don't get into it. Its text is
 * produced piece by piece as the client takes it up, and the snapshot is closed when the text
 * ends, when a piece fails or when the client goes away.
 */
import { setImmediate } from "node:timers/promises";
import { Hono } from "hono";
import { exportRoutes } from "#api";
import { currentLocale } from "#language";
import { withLocale } from "#requests";
import { openSnapshot } from "#store";
import { exportText, recordsThread } from "#views";
import type { RequestState } from "../authentication.ts";
import { mount } from "../mount.ts";

/** All that the user may take away, in one answer. */
export const exportApp = new Hono<RequestState>();

mount(exportApp, exportRoutes.counts, ({ store }) => store.admin.exportCounts());

mount(exportApp, exportRoutes.read, async ({ store, query: { scopes } }) => {
  // Needed for records alone, and awaited before the snapshot is opened, so a failure here leaves
  // nothing to close.
  const openWords = scopes.includes("source")
    ? await recordsThread.ask(store, "openWordsByRecord")
    : new Map<string, number>();
  const snapshot = openSnapshot(store);
  // The iterator's `map` is lazy: a piece is built when `pull` asks for it, and the whole export
  // need not fit in memory.
  const pieces = exportText(snapshot, scopes, openWords).map((piece) => Buffer.from(piece));
  // `pull` may run after the handler has returned, so the language of the request is kept here and
  // set again for each piece.
  const locale = currentLocale();
  const body = new ReadableStream({
    // Each piece is written when the one before has gone, and other requests come in between.
    async pull(controller) {
      await setImmediate();
      try {
        const piece = withLocale(locale, () => pieces.next());
        if (!piece.done) controller.enqueue(piece.value);
        else {
          snapshot.close();
          controller.close();
        }
      } catch (error) {
        // A stream that fails in `pull` doesn't call `cancel`, so the snapshot is closed here.
        // Throwing again breaks off the answer, and the client can't take it for a whole one.
        snapshot.close();
        throw error;
      }
    },
    cancel: () => snapshot.close(),
  });
  return new Response(body, { headers: { "content-type": "application/json" } });
});
