import { keepPreviousData, skipToken, useInfiniteQuery, useQuery } from "@tanstack/react-query";
import { routes, type TimelineBucketsResponse } from "#api";
import type { Granularity } from "#vocabulary";
import { api, queryKeys } from "#window/lib";

const FRESH_MS = 60_000;
/** The most memories that circle one point. */
const ORBIT_SIZE = 12;

export interface TimeRange {
  from: string;
  to: string;
}

/** The whole axis: the count of every period, and only its leading memory. */
export function useTimelineBuckets(zoom: Granularity, enabled = true) {
  return useQuery({
    queryKey: queryKeys.timelineBuckets(zoom),
    queryFn: ({ signal }) =>
      api(routes.timeline.buckets, { query: { zoom, per: 1, floatingPer: 50 }, signal }),
    staleTime: FRESH_MS,
    enabled,
  });
}

/** The full orbits of the periods in a range; until they are there, those of the range before. */
export function useOrbits(zoom: Granularity, range: TimeRange | undefined) {
  const query = { zoom, ...range, per: ORBIT_SIZE, floatingPer: 1 };
  const { data } = useQuery({
    queryKey: queryKeys.timeline(zoom, range?.from, range?.to),
    queryFn: range ? ({ signal }) => api(routes.timeline.buckets, { query, signal }) : skipToken,
    placeholderData: range && keepPreviousData,
    staleTime: FRESH_MS,
    gcTime: FRESH_MS,
  });
  // The key of a week looks like that of a day.
  return data?.zoom === zoom ? data : undefined;
}

/** The memories of a range page by page, or without a range the undated ones. */
export function useTimelinePage(zoom: Granularity, range: TimeRange | undefined) {
  const mode = range ? "bound" : "floating";
  return useInfiniteQuery({
    queryKey: queryKeys.timelinePage(mode, zoom, range?.from, range?.to),
    queryFn: ({ pageParam: cursor, signal }) =>
      api(routes.timeline.list, {
        query: { mode, zoom, ...range, limit: range ? 500 : 50, cursor },
        signal,
      }),
    initialPageParam: undefined as string | undefined,
    getNextPageParam: ({ nextCursor }) => nextCursor ?? undefined,
    staleTime: FRESH_MS,
  });
}

/** A memory dated to a year is in no bucket of a month, but `earliest` still tells of it. */
const hasNoMemories = ({ buckets, floatingCount, earliest }: TimelineBucketsResponse) =>
  buckets.length === 0 && floatingCount === 0 && earliest === null;

/** Whether the user is known to have no memory at all: no dated one, no undated one, no interval. */
export function useTimelineIsEmpty(zoom: Granularity, enabled: boolean): boolean {
  const buckets = useTimelineBuckets(zoom, enabled);
  const mayBeEmpty = enabled && buckets.isSuccess && hasNoMemories(buckets.data);
  const intervals = useQuery({
    queryKey: queryKeys.timelineIntervalSummary(),
    queryFn: ({ signal }) => api(routes.timeline.intervals, { query: { limit: 1 }, signal }),
    staleTime: FRESH_MS,
    enabled: mayBeEmpty,
  });
  const isSettled = !buckets.isFetching && !intervals.isFetching && intervals.isSuccess;
  return mayBeEmpty && isSettled && intervals.data.total === 0;
}
