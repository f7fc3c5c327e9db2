import { useQuery, useQueryClient } from "@tanstack/react-query";
import { routes, type SourceActivity } from "#api";
import { api, invalidateAfterIngest, queryKeys, refreshWaitingStatuses } from "#window/lib";

const AT_WORK_MS = 4000;
const AT_REST_MS = 20_000;

const unfinished = ({ counts }: SourceActivity) => counts.running + counts.waiting;

const lists = ({ pending }: SourceActivity, id: string) =>
  pending.some(({ sourceId }) => sourceId === id);

/** Whether records have arrived or finished between two answers. */
export function activityFinished(before: SourceActivity, now: SourceActivity): boolean {
  // The counts cover the newest records only: in a large library they stand still.
  if (now.revision !== before.revision || unfinished(now) < unfinished(before)) return true;
  const ends = ["done", "failed", "interrupted"] as const;
  if (ends.some((end) => now.counts[end] > before.counts[end])) return true;
  return (
    now.pending.some(({ sourceId }) => !lists(before, sourceId)) ||
    before.pending.some(
      ({ sourceId, extractStatus }) =>
        ["queued", "running", "waiting"].includes(extractStatus) && !lists(now, sourceId),
    )
  );
}

/** What the library is reading. Through it the window also hears of work that began elsewhere. */
export function useSourceActivity(): SourceActivity | undefined {
  const client = useQueryClient();
  const queryKey = queryKeys.sourceActivity();
  return useQuery({
    queryKey,
    queryFn: async ({ signal }) => {
      const now = await api(routes.sources.activity, { query: {}, signal });
      const before = client.getQueryData<SourceActivity>(queryKey) ?? now;
      const hasFinished = activityFinished(before, now);
      if (hasFinished) invalidateAfterIngest(client);
      if (hasFinished || now.counts.waiting !== before.counts.waiting)
        refreshWaitingStatuses(client);
      return now;
    },
    refetchInterval: ({ state: { data } }) => (data && unfinished(data) ? AT_WORK_MS : AT_REST_MS),
    staleTime: 2000,
    retry: 3,
  }).data;
}
