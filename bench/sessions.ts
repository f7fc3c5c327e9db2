// Times the session list and search on 300 sessions with 200,000 events, and the opening of one with
// 50,000.
// Run: npm run bench -- sessions
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { asSessionId } from "#harness";
import { createSessionManager, emptyView, fold, SqliteSessionStorage } from "#sessions";
import { writeChat } from "./helpers/sample-chats.ts";
import { watched } from "./helpers/watched.ts";

const SESSIONS = 300;
const EVENTS = 200_000;
const LONGEST = 50_000;
const SLICE = 500;

const folder = mkdtempSync(join(tmpdir(), "bench-sessions-"));
try {
  const storage = new SqliteSessionStorage(join(folder, "harness.db"));
  for (let index = 0; index < SESSIONS; index++) {
    // Session 0 gets 50,000 events, and the other 299 share the remaining 150,000, about 502 each.
    writeChat(storage, index, index === 0 ? LONGEST : (EVENTS - LONGEST) / (SESSIONS - 1));
  }
  storage.close();
  // Closed and opened again, so that the readings start without anything the writing instance held
  // in memory.
  const reopened = new SqliteSessionStorage(join(folder, "harness.db"));
  measure(reopened);
  await measureManager(reopened);
  reopened.close();
} finally {
  rmSync(folder, { recursive: true });
}

function measure(storage: SqliteSessionStorage): void {
  time(
    "list all sessions with their activity",
    () => storage.listSessions().map(({ sessionId }) => storage.runStatus(sessionId)).length,
  );
  time("first page", () => storage.listSessions({ limit: 50, archive: "active" }).length);
  time(
    "search a common text, first page",
    () => storage.listSessions({ limit: 50, q: "三件事" }).length,
  );
  // A search without hits cannot stop early at a full page of 50, unlike the common text above.
  time(
    "search a text that is nowhere",
    () => storage.listSessions({ limit: 50, q: "从未说过" }).length,
  );
  time(
    "search a German text that is nowhere",
    () => storage.listSessions({ limit: 50, q: "österreich" }).length,
  );

  time(
    "messages and cards of all sessions",
    () =>
      storage
        .listSessions()
        .flatMap(({ sessionId }) =>
          storage.readEvents(sessionId, { types: ["message/user", "ingest/recorded"] }),
        ).length,
  );

  // The last of the list stands for the longest session, which depends on the order of
  // listSessions. The printed number of events shows which one it was.
  const header = storage.listSessions().at(-1);
  if (!header) return;
  const { sessionId } = header;
  const view = emptyView(header);
  let longest = 0;
  time(`open one session of ${storage.lastSeq(sessionId)} events in slices`, () => {
    // Goes on by sequence number, which counts on numbers without gaps. A slice that is not full
    // ends the loop, so exactly 50,000 events take 100 full slices and an empty one. All slices
    // fold into the same view.
    for (let afterSeq = 0; ; afterSeq += SLICE) {
      const start = performance.now();
      const events = storage.readEvents(sessionId, { afterSeq, limit: SLICE });
      for (const event of events) fold(view, event);
      // Reading and folding count together, as one slice is a single piece of synchronous work.
      longest = Math.max(longest, performance.now() - start);
      if (events.length < SLICE) return view.transcript.items().length;
    }
  });
  console.log(`  longest slice of ${SLICE}: ${longest.toFixed(1)} ms`);
}

async function measureManager(storage: SqliteSessionStorage): Promise<void> {
  const manager = await watched("start", () =>
    createSessionManager({ storage, providers: [], defaultCwd: folder }),
  );
  const longest = asSessionId("session-0");
  const snapshot = await watched("open the longest session", () => manager.getSnapshot(longest));
  console.log(`  ${snapshot.transcript.length} items`);
  // Asked twice, so that the second time shows what the manager saves by having opened the session
  // already.
  await watched("take its snapshot again", () => manager.getSnapshot(longest));
  // 100,000 days reach back more than 270 years, so no attachment is left out for its age.
  await watched("list unsaved attachments", () =>
    manager.listUnsavedAttachments({ sinceDays: 100_000 }),
  );
  // Must be awaited before the caller closes the storage that the manager was given.
  await manager.dispose();
}

/**
 * For synchronous work only: a promise would be timed up to its creation, not its end. The printed
 * count shows that the work found what it should.
 */
function time(name: string, work: () => number): void {
  const start = performance.now();
  const count = work();
  console.log(`${name}: ${(performance.now() - start).toFixed(1)} ms (${count})`);
}
