/*
 * Checks how the notification center presents, counts, reads, pages and deletes notifications,
 * mostly through its public methods and a fake desktop that records changes and native
 * notifications. Tests about restarts, deleted text and damaged files use a real database file in
 * a temporary folder. `news` builds the events, by default for chat `s1` in the profile `default`.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { NotificationContext, NotificationTarget } from "#api";
import { testCenter } from "#test/notification-center";
import type { NotificationInput } from "./store.ts";

const chat = { type: "conversation", sessionId: "s1" } as const;

/**
 * The kind follows the target unless `more` names one, since `more` is spread last. A target of
 * type `records`, for instance, gives `processing_done`.
 */
function news(eventKey: string, more: Partial<NotificationInput> = {}): NotificationInput {
  const kind =
    (more.target ?? chat).type === "conversation" ? "conversation_done" : "processing_done";
  return { profileId: "default", kind, eventKey, data: {}, target: chat, ...more };
}

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "kestrilon-notifications-"));
  // Runs after the test's body, when centers declared with `using` have already been disposed of.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

// Only a notification whose chat is open in a focused window counts as read at once. With focus,
// `inApp: false` turns the in-app display into `inline`, yet it stays unread. Without focus the
// presentation is `system` whatever `inApp` says, and `system: false` merely keeps the native
// notification away.
test.for([
  [
    { isFocused: true, isShown: true },
    { presentation: "inline", unread: 0, native: 0 },
  ],
  [{ isFocused: true }, { presentation: "in-app", unread: 1, native: 0 }],
  [
    { isFocused: true, inApp: false },
    { presentation: "inline", unread: 1, native: 0 },
  ],
  [
    { isShown: true, inApp: false },
    { presentation: "system", unread: 1, native: 1 },
  ],
  [{ system: false }, { presentation: "system", unread: 1, native: 0 }],
] as [Record<string, boolean>, object][])("%j gives %j", ([given, expected]) => {
  const { center, desktop } = testCenter();
  desktop.isFocused = given["isFocused"] ?? false;
  center.store.setPreferences(given);
  // The event's target is `s1`, so `s2` means that another chat is open.
  center.setContext({ conversationId: given["isShown"] ? "s1" : "s2" });
  center.push(news("a"));
  const { presentation, counts } = desktop.changes.at(-1)!;
  expect({ presentation, unread: counts.total, native: desktop.native.size }).toEqual(expected);
});

// A context reads just what it shows. The review page without a source covers the words of every
// source, with `r1` only those of `r1`; the root of the settings shows no particular view and
// reads nothing.
test.for<[NotificationContext, string[]]>([
  [{}, []],
  [{ conversationId: "s1" }, ["chat"]],
  [{ sourceId: "r1" }, ["record"]],
  [{ page: "records" }, ["list"]],
  [{ page: "review" }, ["words", "words of r1"]],
  [{ page: "review", reviewSourceId: "r1" }, ["words of r1"]],
  [{ page: "settings", settingsView: "root" }, []],
  [{ page: "settings", settingsView: "models" }, ["models"]],
])("coming back to %j reads %j", ([context, read]) => {
  const targets: Record<string, NotificationTarget> = {
    chat,
    record: { type: "source", sourceId: "r1" },
    list: { type: "records" },
    words: { type: "review" },
    "words of r1": { type: "review", sourceId: "r1" },
    models: { type: "settings", view: "models" },
  };
  const { center, desktop } = testCenter();
  desktop.isFocused = false;
  center.push(...Object.entries(targets).map(([key, target]) => news(key, { target })));
  center.setContext(context);
  // Setting the context without focus reads nothing, so all six are still unread; it takes focus
  // and `acknowledgeCurrent` together.
  expect(center.counts().total).toBe(6);
  desktop.isFocused = true;
  center.acknowledgeCurrent();
  const left = center.list("system").items.map(({ eventKey }) => eventKey);
  expect(Object.keys(targets).filter((key) => !left.includes(key))).toEqual(read);
  // What was read must also lose its native notification, so as many remain as there are unread
  // items.
  expect(desktop.native.size).toBe(left.length);
});

test("an event notifies once: after it was read, after its profile was cleared, after a restart", () => {
  const path = join(newFolder(), "notifications.db");
  // The block disposes of the first center before the same file is opened again.
  {
    using before = testCenter(path);
    before.center.push(news("read"), news("read"));
    before.center.readAll("system");
    before.center.push(news("cleared"));
    before.center.clearProfile("default");
    before.center.push(news("unread"));
    // Four events were pushed, but `read` came twice under one key, which leaves three alerts.
    expect(before.alerts()).toHaveLength(3);
  }
  using after = testCenter(path);
  // All three keys are known from before the restart. None alerts again, and the read and the
  // cleared one don't return to the list either.
  after.center.push(news("read"), news("cleared"), news("unread"));
  expect(after.alerts()).toEqual([]);
  expect(after.center.list("system").items).toMatchObject([{ eventKey: "unread" }]);
});

test("a profile sees only its own; only the system's notification opens another's", async () => {
  const { center, alerts } = testCenter();
  center.push(news("a", { profileId: "work" }));
  expect([alerts(), center.counts().total]).toEqual([[], 0]);
  center.setScope({ profileId: "work" });
  const { id } = center.list("system").items[0]!;
  center.setScope({ profileId: "default" });
  // Both calls are made from the wrong profile and must change nothing. That the notification can
  // still be opened below shows it was spared.
  center.read(id);
  center.readAll("system");
  expect(await center.open(id)).toEqual({ ok: false, reason: "missing" });
  // The second argument stands for a click on the system's notification, which may cross profiles.
  // Opening also removes the notification from the store.
  expect(await center.open(id, true)).toEqual({ ok: true, target: chat });
  expect(center.store.get(id)).toBeNull();
});

test("what is deleted takes its notifications along, and their titles leave the disk", () => {
  const folder = newFolder();
  using test = testCenter(join(folder, "notifications.db"));
  const { center } = test;
  const subjects = ["Secret chat", "Secret batch", "Secret record"];
  // Searches each file in the folder, so text left in a file beside the database is found too.
  // `latin1` maps every byte to one character, which lets binary content be searched as a string.
  const onDisk = () => {
    const bytes = readdirSync(folder).map((name) => readFileSync(join(folder, name), "latin1"));
    return subjects.filter((subject) => bytes.join().includes(subject));
  };
  center.push(
    news("a", { data: { subject: "Secret\nchat" } }),
    news("b", {
      data: { subject: "Secret batch", sourceIds: ["r1", "r2"] },
      target: { type: "records" },
    }),
    news("c", { data: { subject: "Secret record" }, target: { type: "source", sourceId: "r3" } }),
  );
  expect(onDisk()).toEqual(subjects);
  // One deleted source is enough to remove a batch that names it, though `r1` still exists.
  center.removeTargets("default", "source", ["r2"]);
  expect(onDisk()).toEqual(["Secret chat", "Secret record"]);
  // Takes the notification about a record but leaves the one about the conversation, which goes
  // only with its own target.
  center.clearAllMemories();
  expect(onDisk()).toEqual(["Secret chat"]);
  center.removeTargets("default", "conversation", ["s1"]);
  expect([onDisk(), center.counts().total]).toEqual([[], 0]);
});

test.for(["system", "announcements"] as const)("the pages of %s hold each once", (channel) => {
  const { center } = testCenter();
  const ids = ["a", "b", "c", "d"];
  // All four announcements share one time, so pages cut by time alone could repeat or skip some.
  const publishedAt = "2026-01-01T00:00:00Z";
  const published = {
    title: "T",
    body: "B",
    audience: "all",
    publishedAt,
    updatedAt: publishedAt,
  } as const;
  center.push(...ids.map((id) => news(`system:${id}`)));
  center.syncAnnouncements(ids.map((id) => ({ ...published, id })));
  // An unusable cursor starts from the top, and a fractional limit is accepted.
  const first = center.list(channel, "rubbish", 2.9);
  const second = center.list(channel, first.nextCursor!, 2);
  // The last letter of the event key is the id in both channels, so one expectation serves for
  // both.
  const keys = [...first.items, ...second.items].map(({ eventKey }) => eventKey.at(-1));
  expect([keys, second.nextCursor]).toEqual([["d", "c", "b", "a"], null]);
});

test("a damaged file is begun anew: the bell rings again", () => {
  const path = join(newFolder(), "notifications.db");
  // These 5,500 bytes are no database. The center must replace them and work as usual, not fail on
  // opening.
  writeFileSync(path, "no database".repeat(500));
  using desk = testCenter(path);
  desk.center.push(news("a"));
  expect(desk.center.counts().total).toBe(1);
});
