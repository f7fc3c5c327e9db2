import { useQuery, useQueryClient, type QueryClient } from "@tanstack/react-query";
import { routes, type SourceExtractStatus } from "#api";
import { api } from "./api.ts";
import { queryKeys } from "./query-keys.ts";
import { invalidateAfterIngest } from "./refreshing.ts";

export interface SourceStatuses {
  items: SourceExtractStatus[];
  /** Records that are gone. */
  missing: string[];
}

const PER_REQUEST = 100;
const FOLLOW_MS = 1500;
/** How many records one poll asks about. The queue works from the front, so the others are still waiting. */
const FOLLOWED = 300;

const underWay = (statuses: SourceStatuses | undefined): string[] =>
  (statuses?.items ?? [])
    .filter(({ extractStatus: at }) => at === "queued" || at === "running")
    .map(({ sourceId }) => sourceId);

async function fetchStatuses(ids: string[], signal: AbortSignal): Promise<SourceStatuses> {
  const parts = [];
  for (let at = 0; at < ids.length; at += PER_REQUEST)
    parts.push(
      api(routes.sources.status, {
        body: { sourceIds: ids.slice(at, at + PER_REQUEST) },
        signal,
      }),
    );
  const answers = await Promise.all(parts);
  return {
    items: answers.flatMap(({ items }) => items),
    missing: answers.flatMap(({ missing }) => missing),
  };
}

/** What was known, with the news about some of its records. */
function updated(known: SourceStatuses, { items, missing }: SourceStatuses): SourceStatuses {
  const news = new Map(items.map((item) => [item.sourceId, item]));
  return {
    items: known.items
      .filter(({ sourceId }) => !missing.includes(sourceId))
      .map((item) => news.get(item.sourceId) ?? item),
    missing: [...known.missing, ...missing],
  };
}

/** How far records are read. Those under way are followed until none is; a refresh asks about all. */
export function useSourceStatus(ids: string[]) {
  const client = useQueryClient();
  const queryKey = queryKeys.sourceStatus(ids);
  return useQuery({
    queryKey,
    enabled: ids.length > 0,
    queryFn: async ({ signal }) => {
      const { data: known, isInvalidated } = client.getQueryState<SourceStatuses>(queryKey) ?? {};
      const followed = underWay(known).slice(0, FOLLOWED);
      const now =
        known && followed.length && !isInvalidated
          ? updated(known, await fetchStatuses(followed, signal))
          : await fetchStatuses(ids, signal);
      if (followed.length && !underWay(now).length) invalidateAfterIngest(client);
      return now;
    },
    refetchInterval: ({ state }) => (underWay(state.data).length ? FOLLOW_MS : false),
  });
}

/** Records that wait for a model aren't polled: this asks about them again. */
export function refreshWaitingStatuses(client: QueryClient): void {
  void client.invalidateQueries({
    queryKey: queryKeys.sourceStatuses(),
    predicate: ({ state }) =>
      (state.data as SourceStatuses | undefined)?.items.some(
        ({ extractStatus }) => extractStatus === "waiting",
      ) ?? false,
  });
}
