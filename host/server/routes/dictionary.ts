/*
 * Serves the words whose meaning is still open and those already confirmed, and takes the user's
 * decisions about them. Both lists are read through `recordsThread`, while decisions are written
 * to the store within the request. Answering and removing first fetch the entry with `entryOf`;
 * skipping and restoring share `reviewIn`, which sets the state of a word for a single record.
 * Failures become 400 answers whose codes tell the cases apart.
 */
import { Hono } from "hono";
import { dictionaryRoutes } from "#api";
import { confirmWord, forgetWord, rejectWord } from "#dictionary";
import { messages } from "#language";
import type { DictionaryEntry, SourceReviewStatus, SqliteStoreImpl } from "#store";
import { recordsThread } from "#views";
import type { RequestState } from "../authentication.ts";
import { badRequest } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** Words that extraction could not pin down, and what the user said that they mean. */
export const dictionaryApp = new Hono<RequestState>();

mount(dictionaryApp, dictionaryRoutes.listPending, ({ store, query }) =>
  recordsThread.ask(store, "openWords", query),
);

mount(dictionaryApp, dictionaryRoutes.listConfirmed, ({ store, query }) =>
  recordsThread.ask(store, "confirmedWords", query),
);

mount(dictionaryApp, dictionaryRoutes.skip, ({ store, params, body }) =>
  reviewIn(store, body.sourceId, params.entryId, "skipped"),
);

mount(dictionaryApp, dictionaryRoutes.restore, ({ store, params, body }) =>
  reviewIn(store, body.sourceId, params.entryId, "pending"),
);

mount(dictionaryApp, dictionaryRoutes.answer, ({ store, params, body }) => {
  const entry = entryOf(store, params.entryId);
  // "reject" is a reserved answer. It is handled before a meaning is required, and a
  // `targetNodeId` sent with it is ignored.
  if (body.choice === "reject") {
    rejectWord(store, entry);
    return { ok: true };
  }
  // A given `targetNodeId` wins over the choice. Since `??` passes over null and undefined alone,
  // an empty id doesn't fall back to the choice but ends in the error below.
  const meaning = (body.targetNodeId ?? body.choice).trim();
  if (!meaning) {
    const text = messages(routeMessages).dictionaryTargetRequired;
    throw badRequest(text, undefined, "dictionary_target_required");
  }
  confirmWord(store, entry, meaning);
  return { ok: true };
});

mount(dictionaryApp, dictionaryRoutes.remove, ({ store, params }) => {
  forgetWord(store, entryOf(store, params.entryId));
  return { ok: true };
});

/**
 * Turns a missing entry into an error here, so callers can use the result without a check of their
 * own.
 */
function entryOf(store: SqliteStoreImpl, entryId: string): DictionaryEntry {
  const entry = store.dictionary.get(entryId);
  if (!entry) throw unknownEntry(entryId, "dictionary_entry_not_found");
  return entry;
}

/** Skips a word in one record, or brings it back. */
function reviewIn(
  store: SqliteStoreImpl,
  sourceId: string,
  entryId: string,
  status: SourceReviewStatus,
): { ok: true } {
  // A false result means that no state was set, for instance because the word doesn't belong to
  // this record.
  const isDone = store.dictionary.setSourceState(entryId, sourceId, status);
  if (!isDone) throw unknownEntry(entryId, "dictionary_source_scope_invalid");
  return { ok: true };
}

/**
 * Builds the error without throwing it. The `throw` stays with the callers, where TypeScript can
 * see that the code after it is not reached.
 */
function unknownEntry(entryId: string, code: string) {
  return badRequest(messages(routeMessages).entryNotFound(entryId), undefined, code);
}
