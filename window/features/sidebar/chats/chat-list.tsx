/*
 * Loads the user's chats for a search text and shows them either as draggable folder groups or as
 * a flat archive with a button for the next page. The component moves through loading, failure and
 * empty states before it draws rows. Selection and row callbacks pass through untouched to
 * `ChatRow`.
 */
import { memo, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SessionListItem } from "#harness";
import {
  isHarnessStarting,
  setGroupOrder,
  useAgentSessions,
  useAllAgentSessions,
  useFailure,
  useGroupPrefs,
} from "#window/lib";
import { Button, ListEmpty, ListError, ListSkeleton, SortableList } from "#window/ui";
import { ChatRows, type ChatActions } from "./chat-row.tsx";
import { GroupBlock } from "./group-block.tsx";
import { groupSessions } from "./groups.ts";

interface RowsProps extends ChatActions {
  selectedId: string | undefined;
}

/**
 * Grouping is recomputed only when the chats or the preferences change. After a drag, the
 * `flatMap` leaves out the managed group, whose `cwd` is null: /b, /a, null is stored as /b, /a.
 * That group can't be dragged either, as `groupSessions` places it last anyway.
 */
function Groups({ sessions, ...rows }: RowsProps & { sessions: SessionListItem[] }) {
  const prefs = useGroupPrefs();
  const groups = useMemo(() => groupSessions(sessions, prefs), [sessions, prefs]);
  return (
    <SortableList
      items={groups}
      keyOf={({ key }) => key}
      canDrag={({ cwd }) => cwd !== null}
      onReorder={(arranged) => setGroupOrder(arranged.flatMap(({ cwd }) => cwd ?? []))}
    >
      {(group, isDragged) => (
        <GroupBlock
          group={group}
          isCollapsed={prefs.collapsed.includes(group.key)}
          isDragged={isDragged}
          {...rows}
        />
      )}
    </SortableList>
  );
}

/** The user's chats: grouped by working folder, or the archived ones page by page. */
export const AgentSessionList = memo(function AgentSessionList({
  archive,
  query,
  ...rows
}: RowsProps & { archive: "active" | "archived"; query: string }) {
  const { t } = useTranslation(["agent", "common"]);
  const isArchive = archive === "archived";
  // The text that the lists are loaded for; it may lag behind `query`. If "a" is being fetched
  // while the user types "ab" and then "abc", `asked` stays "a" until the fetch ends, then jumps
  // to "abc". From an empty text it moves on at once.
  const [asked, setAsked] = useState(query);
  // Both hooks run on each render, as React requires; the flag is true just for the list on show.
  const active = useAllAgentSessions(asked, !isArchive);
  const archived = useAgentSessions(asked, "archived", isArchive);
  const list = isArchive ? archived : active;
  const failure = useFailure(list);
  // A search reads every chat's log: one is under way at a time, and the latest text goes next.
  if (asked !== query && !(asked && list.isFetching)) setAsked(query);

  // A failure takes the list's place only while there is no data; rows that are already loaded
  // stay.
  if (!list.data) {
    if (failure)
      return <ListError error={failure} onRetry={() => list.refetch({ throwOnError: true })} />;
    return (
      <>
        {isHarnessStarting(list.failureReason) && (
          <p role="status" className="px-2.5 py-1 text-[12px] text-hint">
            {t("sessionList.starting")}
          </p>
        )}
        <ListSkeleton rows={4} />
      </>
    );
  }
  if (!list.data.length) {
    // Tests `asked`, not `query`, because the empty result belongs to the text that was searched.
    if (asked) return <ListEmpty title={t("sessionList.noMatch")} />;
    const state = isArchive ? "archivedEmpty" : "empty";
    return (
      <ListEmpty
        title={t(`sessionList.${state}Title`)}
        subtitle={t(`sessionList.${state}Subtitle`)}
      />
    );
  }
  if (!isArchive) return <Groups sessions={list.data} {...rows} />;

  const { hasNextPage, isFetchingNextPage, isFetchNextPageError, fetchNextPage } = archived;
  // After a failed page the same button offers the retry, and the rows above it remain.
  const more = isFetchNextPageError ? t("common:retry") : t("sessionList.moreArchived");
  return (
    <>
      <ChatRows chats={list.data} {...rows} />
      {hasNextPage && (
        <Button
          variant="text-accent"
          size="inline"
          className="m-2.5 text-[11.5px]"
          disabled={isFetchingNextPage}
          onClick={() => void fetchNextPage()}
        >
          {isFetchingNextPage ? t("common:loading") : more}
        </Button>
      )}
    </>
  );
});
