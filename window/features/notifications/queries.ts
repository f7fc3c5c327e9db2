/*
 * Keeps the counts, lists and announcements of a profile in the query cache and fetches them from
 * the host. Counts reach the cache by fetching and through applyCounts, and both ways pass newest,
 * so a slow answer cannot undo a later one. Applying counts also marks lists and announcements as
 * stale.
 */
import { useInfiniteQuery, useQuery } from "@tanstack/react-query";
import type { NotificationChannel, NotificationCounts } from "#api";
import { queryClient, queryKeys } from "#window/lib";
import { newestNotificationCounts } from "./feed.ts";

const countsKey = (profileId: string) => queryKeys.notifications(profileId, "counts");

/**
 * Compares with what is cached for the profile named in the counts, which need not be the one on
 * screen.
 */
const newest = (counts: NotificationCounts) =>
  newestNotificationCounts(queryClient.getQueryData(countsKey(counts.profileId)), counts);

/** The unread counts of a profile; the host's pushes keep them current. */
export function useCounts(profileId: string): NotificationCounts {
  const none = { profileId, revision: 0, system: 0, announcements: 0, total: 0 };
  const { data = none } = useQuery({
    queryKey: countsKey(profileId),
    async queryFn() {
      const counts = await window.kestrilon.notifications.counts();
      // The host may answer for a profile that has just been switched to. Zeros at revision 0
      // stand in then, and they lose to any held counts with a higher revision.
      return newest(counts.profileId === profileId ? counts : none);
    },
  });
  return data;
}

/** Takes in new counts, and has whatever is shown of their profile asked for anew. */
export function applyCounts(counts: NotificationCounts): void {
  const { profileId } = counts;
  queryClient.setQueryData(countsKey(profileId), newest(counts));
  for (const part of ["list", "announcement"])
    void queryClient.invalidateQueries({ queryKey: queryKeys.notifications(profileId, part) });
}

export function useChannel(profileId: string, channel: NotificationChannel, enabled: boolean) {
  return useInfiniteQuery({
    queryKey: queryKeys.notifications(profileId, "list", channel),
    async queryFn({ pageParam: cursor }) {
      const page = await window.kestrilon.notifications.list({
        channel,
        ...(cursor && { cursor }),
      });
      // A page of another profile is treated as an empty last page, so its items never land under
      // this profile's key.
      return page.counts.profileId === profileId ? page : { items: [], nextCursor: null };
    },
    initialPageParam: "",
    getNextPageParam: ({ nextCursor }) => nextCursor,
    // The cache keeps whole pages, as the next cursor is read from them; callers get one flat
    // array.
    select: ({ pages }) => pages.flatMap(({ items }) => items),
    staleTime: 0, // The host words the texts, in the language of the moment.
    enabled,
  });
}

export function useAnnouncement(profileId: string, id: string) {
  return useQuery({
    queryKey: queryKeys.notifications(profileId, "announcement", id),
    queryFn: () => window.kestrilon.notifications.announcement(id),
  });
}
