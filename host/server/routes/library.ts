/*
 * Reports the state of a user's library, starts it anew, and lists its changes since a revision.
 * The state is probed before the library is opened, so a file with an incompatible schema can
 * still be described. A rebuild first brings the old library to rest, then replaces it and
 * announces the new store. A client follows changes by sending the last revision it knows.
 */
import { Hono } from "hono";
import { memoryRoutes, type LibraryStatus } from "#api";
import { activeRunCount } from "#intake";
import { DamagedFileError } from "#disk";
import { messages } from "#language";
import { emitLibraryRebuilt } from "#memory";
import {
  getStoreProvider,
  SCHEMA_VERSION,
  SchemaIncompatibleError,
  type SqliteStoreImpl,
} from "#store";
import { holdHierarchyWork } from "#topics";
import type { RequestState } from "../authentication.ts";
import { conflict } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** The library as a whole: its state, its changes, and a new beginning. */
export const libraryApp = new Hono<RequestState>();

mount(libraryApp, memoryRoutes.library, ({ userId }): LibraryStatus => {
  const provider = getStoreProvider();
  const probed = provider.probe(userId);
  if (probed.status === "incompatible") {
    const { status, found: schemaVersion, expected: expectedSchemaVersion, dbPath } = probed;
    return {
      status,
      libraryId: null,
      revision: null,
      schemaVersion,
      expectedSchemaVersion,
      dbPath,
    };
  }
  const store = provider.open(userId);
  return {
    status: "ok",
    libraryId: store.libraryId,
    revision: store.changes.currentRevision(),
    schemaVersion: store.meta.get("schema_version"),
    expectedSchemaVersion: SCHEMA_VERSION,
    dbPath: store.path,
  };
});

mount(libraryApp, memoryRoutes.rebuild, async ({ userId }) => {
  const provider = getStoreProvider();
  const old = openUnlessSpoilt(userId);
  if (old) {
    // Checked twice: here to refuse at once, and again below because a run may start while the
    // readers are ending.
    refuseWhileReading(old);
    using held = new DisposableStack();
    // The hold begins now, and the function it returns is deferred. It therefore ends with this
    // block, also when the second check throws.
    held.defer(holdHierarchyWork(old));
    await old.readers.end();
    refuseWhileReading(old);
  }
  // Nothing is awaited between the second check and this call, so no run can start in between.
  const { backup } = provider.rebuild(userId);
  const store = provider.open(userId);
  emitLibraryRebuilt(store);
  return { ok: true, backup, libraryId: store.libraryId };
});

/** Null when the file can't be used: nothing runs in such a library, and it is set aside as it is. */
function openUnlessSpoilt(userId: string): SqliteStoreImpl | null {
  try {
    return getStoreProvider().open(userId);
  } catch (error) {
    // Only these two errors permit a rebuild without the checks; any other one stops it and leaves
    // the file in place.
    if (error instanceof SchemaIncompatibleError || error instanceof DamagedFileError) return null;
    throw error;
  }
}

function refuseWhileReading(store: SqliteStoreImpl): void {
  if (activeRunCount(store) === 0) return;
  throw conflict(messages(routeMessages).extractionActiveRebuild, undefined, "extraction_active");
}

mount(libraryApp, memoryRoutes.changes, ({ store, query: { since } }) => {
  const revision = store.changes.currentRevision();
  const items = store.changes.listSince(since);
  // True when changes between are no longer listed. With since 5 and revision 9, a first item of 6
  // means no gap; a first item of 8, or no items, means the client must load afresh. A client that
  // is up to date has none.
  const gap = since < revision && items[0]?.revision !== since + 1;
  return { libraryId: store.libraryId, revision, items, gap };
});
