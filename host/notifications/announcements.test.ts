/*
 * Runs the announcement sync against a local test backend and a test notification center, and
 * looks at what is stored, alerted and logged. The first test follows announcements through being
 * published, edited, withdrawn and published again. The others cover lists that fail or change
 * midway, and when a sync makes no request at all.
 */
import { expect, onTestFinished, test } from "vitest";
import { createBackendClient } from "#backend";
import { t } from "#test/english";
import { testCenter } from "#test/notification-center";
import { announcement, refusal, StandInBackend, type Fault } from "#test/stand-in-backend";
import { AnnouncementSync } from "./index.ts";

async function setUp() {
  const backend = await StandInBackend.start();
  onTestFinished(() => backend.close());
  const { center, alerts } = testCenter();
  const log: string[] = [];
  const client = createBackendClient(backend.origin, { region: "global", t });
  const sync = new AnnouncementSync(client, center, (line) => log.push(line));
  return { backend, center, alerts, log, sync };
}

test("a new announcement alerts once, an edited one not again, a withdrawn one comes back read", async () => {
  const { backend, center, alerts, sync } = await setUp();
  const publish = (...list: typeof backend.announcements) => {
    backend.announcements = list;
    // Forced, because these syncs follow each other well within the 30 seconds that an unforced
    // one would have to wait.
    return sync.sync(true);
  };
  const newer = announcement("new", { publishedAt: "2026-02-01T00:00:00+08:00" });
  await publish(announcement("old"), newer);
  // Announcements belong to no profile: both still count after the switch.
  center.setScope({ profileId: "work" });
  expect(center.counts()).toMatchObject({ announcements: 2, total: 2 });
  const { revision } = center.counts();
  // Syncing an unchanged list must not raise the revision.
  await sync.sync(true);
  expect(center.counts().revision).toBe(revision);

  await publish(announcement("old"), { ...newer, body: "x".repeat(500) });
  // Of the 500 characters, 180 are kept, followed by an ellipsis.
  expect(center.announcement("new")?.body).toMatch(/^.{180}…$/s);
  center.read("new");
  await publish();
  expect(center.list("announcements").items).toEqual([]);
  // The withdrawn announcement was read before it left the list, and that is remembered when it
  // returns.
  await publish(announcement("old"), newer);
  expect(center.list("announcements").items).toMatchObject([
    { id: "new", readAt: expect.any(Number) },
    { id: "old", readAt: null },
  ]);
  // Two announcements arrived in the first sync, but only the newer one alerts, and nothing later
  // adds to it.
  expect(alerts()).toEqual([newer.title]);
});

const changed = refusal(409, "announcements_changed");

// Each fault meets one request in turn, and null lets that request through. The 60 announcements
// take two pages of at most 50, so "changes twice" fails on the second page of two attempts and
// succeeds with the third. Three changes use up all attempts.
test.for<[string, Fault[], { stored: number; logged: number }]>([
  ["a failing second page", [null, { status: 500 }], { stored: 1, logged: 1 }],
  [
    "an answer of the wrong shape",
    [{ status: 200, body: { items: [] } }],
    { stored: 1, logged: 1 },
  ],
  ["a list that changes twice", [null, changed, null, changed], { stored: 60, logged: 0 }],
  ["a list that changes three times", [changed, changed, changed], { stored: 1, logged: 1 }],
])("after %s", async ([, faults, expected]) => {
  const { backend, center, log, sync } = await setUp();
  // A failed sync must leave this one in place, hence `stored: 1`; a complete list replaces it,
  // hence 60 and not 61.
  center.syncAnnouncements([announcement("kept")]);
  backend.announcements = Array.from({ length: 60 }, (_, index) => announcement(`a${index}`));
  backend.fail("announcements", ...faults);
  await sync.sync();
  expect({ stored: center.counts().announcements, logged: log.length }).toEqual(expected);
});

test("syncs at the same time share one request; one soon after, or after closing, makes none", async () => {
  const { backend, sync } = await setUp();
  // The second call joins the sync under way. The next is unforced and too soon, and after `close`
  // even a forced one does nothing.
  await Promise.all([sync.sync(true), sync.sync(true)]);
  await sync.sync();
  sync.close();
  await sync.sync(true);
  expect(backend.requests).toHaveLength(1);
});
