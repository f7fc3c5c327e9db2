import { useInfiniteQuery } from "@tanstack/react-query";
import { routes, type SourceListItem } from "#api";
import { api, queryKeys } from "#window/lib";

const FOLLOW_MS = 3000;

const isUnderWay = ({ extractStatus }: SourceListItem) =>
  extractStatus === "queued" || extractStatus === "running";

/** The library's records, newest first, page by page. */
export function useRecords() {
  return useInfiniteQuery({
    queryKey: queryKeys.sources({}),
    queryFn: ({ pageParam, signal }) =>
      api(routes.sources.list, { query: { before: pageParam }, signal }),
    initialPageParam: undefined as string | undefined,
    getNextPageParam: ({ nextCursor }) => nextCursor ?? undefined,
    // Records that the host goes on reading after a start have no job that this window follows.
    refetchInterval: ({ state }) =>
      state.data?.pages.some(({ items }) => items.some(isUnderWay)) ? FOLLOW_MS : false,
  });
}
