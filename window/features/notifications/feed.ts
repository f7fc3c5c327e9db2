import type {
  NotificationChannel,
  NotificationCounts,
  NotificationItem,
  NotificationKind,
} from "#api";

export const NOTIFICATION_FILTERS = ["all", "unread", "announcements"] as const;
export type NotificationFilter = (typeof NOTIFICATION_FILTERS)[number];

type Dated = Pick<NotificationItem, "channel" | "createdAt" | "readAt">;

/** What has been loaded of one channel. */
export interface Loaded<Item> {
  items: Item[];
  hasMore: boolean;
}

/** At equal times the program's own notifications stand before announcements. */
function newestFirst(a: Dated, b: Dated): number {
  return (
    b.createdAt - a.createdAt || Number(b.channel === "system") - Number(a.channel === "system")
  );
}

/**
 * Both channels as one list. It ends where one of them may hide newer items on a page that is not
 * loaded yet; `next` is that channel.
 */
export function mergeFeed<Item extends Dated>(
  loaded: Record<NotificationChannel, Loaded<Item>>,
  unreadOnly: boolean,
): { items: Item[]; next: NotificationChannel | null } {
  const unfinished = (["system", "announcements"] as const).filter((name) => loaded[name].hasMore);
  let next = unfinished[0] ?? null;
  let floor = -Infinity;
  for (const channel of unfinished) {
    const oldest = Math.min(...loaded[channel].items.map(({ createdAt }) => createdAt));
    if (oldest > floor && oldest < Infinity) [next, floor] = [channel, oldest];
  }
  const items = [...loaded.system.items, ...loaded.announcements.items]
    .filter(({ createdAt, readAt }) => createdAt >= floor && !(unreadOnly && readAt !== null))
    .toSorted(newestFirst);
  return { items, next };
}

/** An answer that left the host before a later change must not move the badge. */
export function newestNotificationCounts(
  held: NotificationCounts | undefined,
  incoming: NotificationCounts,
): NotificationCounts {
  return held?.profileId === incoming.profileId && held.revision > incoming.revision
    ? held
    : incoming;
}

const QUIET_KINDS = new Set<NotificationKind>([
  "processing_done",
  "conversation_done",
  "announcement",
]);

/** "attention": something has failed, or waits for the user. */
export const notificationTone = (kind: NotificationKind) =>
  QUIET_KINDS.has(kind) ? "quiet" : "attention";

const HOUR = 60;
const DAY = 24 * HOUR;

/** How long ago, in words; from a week on, the date. */
export function relativeTime(createdAt: number, language: string, now = Date.now()): string {
  const minutes = Math.max(0, Math.floor((now - createdAt) / 60_000));
  const words = new Intl.RelativeTimeFormat(language, { numeric: "auto" });
  if (minutes < 1) return words.format(0, "second");
  if (minutes < HOUR) return words.format(-minutes, "minute");
  if (minutes < DAY) return words.format(-Math.floor(minutes / HOUR), "hour");
  if (minutes < 7 * DAY) return words.format(-Math.floor(minutes / DAY), "day");
  return new Date(createdAt).toLocaleDateString(language, { month: "short", day: "numeric" });
}
