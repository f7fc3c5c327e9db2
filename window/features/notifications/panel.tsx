/*
 * Draws the notification list under the bell, with tabs, a button that marks things as read, and
 * paging. The filter decides which channels take part; Feed loads those, merges them by time and
 * asks for the next page of whichever channel holds the merged list back. The panel keeps no
 * filter of its own: tab changes and clicked ids go up through the callbacks. Marking as read
 * writes the returned counts to the query cache, from which the badge, the header and the lists
 * are then renewed.
 */
import { CheckCheck } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { NotificationChannel, NotificationCounts } from "#api";
import { i18n } from "#window/lib";
import {
  Button,
  EmptyState,
  NamedIconButton,
  Spinner,
  Tabs,
  TabsList,
  TabsTrigger,
  useChange,
} from "#window/ui";
import { mergeFeed, NOTIFICATION_FILTERS, type NotificationFilter } from "./feed.ts";
import { NotificationRow } from "./notification-row.tsx";
import { applyCounts, useChannel } from "./queries.ts";

interface PanelProps {
  counts: NotificationCounts;
  filter: NotificationFilter;
  onFilterChange: (filter: NotificationFilter) => void;
  onOpen: (id: string) => void;
}

/**
 * "unread" takes both channels, as it narrows items and not channels; mergeFeed drops the read
 * ones later.
 */
const channelsOf = (filter: NotificationFilter): NotificationChannel[] =>
  filter === "announcements" ? ["announcements"] : ["system", "announcements"];

/** Hangs under the bell. */
export function NotificationPanel({ counts, filter, onFilterChange, onOpen }: PanelProps) {
  const { t } = useTranslation("main", { keyPrefix: "notifications" });
  // Only channels with something unread are sent to the host. With system 2 and announcements 0,
  // the "all" tab makes one call; on the announcements tab the button is disabled, though the
  // header still counts 2 unread.
  const unread = channelsOf(filter).filter((channel) => counts[channel] > 0);
  // The calls run one after another, and each answer is applied before the next call. If the
  // second fails, the first channel's new counts are already in place.
  const { mutate: readAll, isPending } = useChange(async () => {
    for (const channel of unread)
      applyCounts(await window.kestrilon.notifications.readAll(channel));
  });

  return (
    <div
      role="dialog"
      aria-label={t("title")}
      className="absolute top-9.75 left-0 flex max-h-[min(520px,100vh-80px)] w-[min(360px,100vw-24px)] flex-col overflow-hidden rounded-[14px] border border-stone-strong bg-raised shadow-raised"
    >
      <header className="border-b border-stone px-4 pt-2.5">
        <div className="flex items-center gap-2">
          <h2 className="text-[13px] font-semibold">{t("title")}</h2>
          <span className="flex-1 text-[12px] text-hint">
            {counts.total > 0 ? t("unread", { count: counts.total }) : t("allRead")}
          </span>
          <NamedIconButton
            icon={CheckCheck}
            label={t("readAll")}
            disabled={isPending || unread.length === 0}
            onClick={() => readAll()}
          />
        </div>
        <Tabs value={filter} onValueChange={onFilterChange}>
          <TabsList>
            {NOTIFICATION_FILTERS.map((name) => (
              <TabsTrigger key={name} value={name}>
                {t(`tabs.${name}`)}
              </TabsTrigger>
            ))}
          </TabsList>
        </Tabs>
      </header>
      <div className="overflow-y-auto">
        <Feed profileId={counts.profileId} filter={filter} onOpen={onOpen} />
      </div>
    </div>
  );
}

function Feed({
  profileId,
  filter,
  onOpen,
}: Pick<PanelProps, "filter" | "onOpen"> & { profileId: string }) {
  const { t } = useTranslation("main", { keyPrefix: "notifications" });
  const channels = channelsOf(filter);
  // Both hooks run on every render, as React requires a fixed order of hooks; the flag, not a
  // condition around the call, keeps system from being fetched on the announcements tab.
  const lists = {
    system: useChannel(profileId, "system", channels.includes("system")),
    announcements: useChannel(profileId, "announcements", true),
  };
  // Loading and error states look at these lists only. A disabled query without data stays
  // pending, so counting system on the announcements tab could leave the spinner turning for good.
  const shown = channels.map((channel) => lists[channel]);
  // A channel outside the filter counts as empty and complete. Its query may still hold cached
  // items from another tab, and its unloaded pages would otherwise cut the announcements short.
  function loaded(channel: NotificationChannel) {
    const { data: items = [], hasNextPage: hasMore } = lists[channel];
    return channels.includes(channel) ? { items, hasMore } : { items: [], hasMore: false };
  }
  const { items, next } = mergeFeed(
    { system: loaded("system"), announcements: loaded("announcements") },
    filter === "unread",
  );
  const isLoading = shown.some(({ isPending }) => isPending);
  const isLoadingMore = shown.some(({ isFetchingNextPage }) => isFetchingNextPage);

  // One failed channel replaces the whole list, even if the other has loaded, and the retry asks
  // for all shown channels again.
  if (shown.some(({ isError }) => isError))
    return (
      <div role="alert" className="space-y-3 p-6 text-center">
        <p className="text-[12px] text-hint">{i18n.t("common:loadFailed")}</p>
        <Button
          variant="pill"
          size="pill-sm"
          onClick={() => shown.forEach(({ refetch }) => void refetch())}
        >
          {t("retry")}
        </Button>
      </div>
    );
  // Announcements wait for the maker's backend; what the program itself has to tell does not.
  return (
    <>
      <ul>
        {items.map((item) => (
          <NotificationRow key={item.id} item={item} onOpen={() => onOpen(item.id)} />
        ))}
      </ul>
      {isLoading && (
        <p className="flex items-center justify-center gap-2 p-6 text-[12px] text-hint">
          <Spinner />
          {t("loading")}
        </p>
      )}
      {!isLoading && items.length === 0 && (
        <EmptyState title={t(filter === "announcements" ? "announcementsEmpty" : "empty")} />
      )}
      {next && (
        <div className="p-3 text-center">
          <Button
            variant="pill"
            size="pill-sm"
            disabled={isLoadingMore}
            onClick={() => void lists[next].fetchNextPage()}
          >
            {t(isLoadingMore ? "loading" : "loadMore")}
          </Button>
        </div>
      )}
    </>
  );
}
