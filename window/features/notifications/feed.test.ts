/*
 * These cases pin down three pure functions of the feed: where the merged list stops, which of two
 * count answers wins, and how an age turns into words. They need neither a host nor a rendered
 * window, since channels are built as plain objects and the clock is passed in.
 */
import { expect, test } from "vitest";
import type { NotificationChannel } from "#api";
import { mergeFeed, newestNotificationCounts, relativeTime } from "./feed.ts";

/** Items at these hours; those before ten have been read. */
const loaded = (channel: NotificationChannel, hours: number[], hasMore: boolean) => ({
  items: hours.map((createdAt) => ({ channel, createdAt, readAt: createdAt < 10 ? 1 : null })),
  hasMore,
});

// With both channels unfinished, the oldest loaded items are s10 and a9, so a9 is held back: an
// unseen system item could still belong before it. Once system is complete, a9 may show.
test.for([
  { more: [true, true], unreadOnly: false, shown: "s12 a12 s10", next: "system" },
  { more: [false, true], unreadOnly: false, shown: "s12 a12 s10 a9", next: "announcements" },
  { more: [false, false], unreadOnly: true, shown: "s12 a12 s10", next: null },
])("the list ends where a channel may hide something: %j", ({ more, unreadOnly, shown, next }) => {
  const system = loaded("system", [12, 10], more[0]!);
  const announcements = loaded("announcements", [12, 9], more[1]!);
  const feed = mergeFeed({ system, announcements }, unreadOnly);
  const names = feed.items.map(({ channel, createdAt }) => `${channel[0]}${createdAt}`);
  expect([names.join(" "), feed.next]).toEqual([shown, next]);
});

// A higher revision wins only within one profile; for profile b, revision 4 replaces a's 5.
test("late counts don't replace newer ones of their profile", () => {
  const held = { profileId: "a", revision: 5, system: 1, announcements: 0, total: 1 };
  const late = { ...held, revision: 4 };
  expect(newestNotificationCounts(held, late)).toBe(held);
  expect(newestNotificationCounts(held, { ...late, profileId: "b" }).profileId).toBe("b");
});

test.for([
  [-5, "now"],
  [59, "59 minutes ago"],
  [60, "1 hour ago"],
  [1440, "yesterday"],
  [10_080, "Mar 8"],
] as const)("%i minutes ago reads %s", ([minutes, text]) => {
  // Month 2 is March. Noon leaves room for a clock change of an hour: seven days back still falls
  // on Mar 8.
  const now = new Date(2026, 2, 15, 12).getTime();
  expect(relativeTime(now - minutes * 60_000, "en", now)).toBe(text);
});
