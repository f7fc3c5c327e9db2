import {
  hashKey,
  useQuery,
  useQueryClient,
  type QueryClient,
  type QueryKey,
} from "@tanstack/react-query";
import { routes, type SourceExtractStatus } from "#api";
import { api } from "./api.ts";
import { queryKeys } from "./query-keys.ts";

export interface SourceStatuses {
  items: SourceExtractStatus[];
  /** Records that are gone. */
  missing: string[];
}

const PER_REQUEST = 100;
const FOLLOW_MS = 1500;

const isUnderWay = (statuses: SourceStatuses | undefined) =>
  statuses?.items.some(({ extractStatus: at }) => at === "queued" || at === "running") ?? false;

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

/** Refreshes what newly read records change beside themselves. */
export function refreshMemoryViews(client: QueryClient): void {
  const stale = [queryKeys.graph(), queryKeys.timelineRoot(), queryKeys.dictionaryPending()];
  for (const queryKey of stale) void client.invalidateQueries({ queryKey });
}

/**
 * Refreshes what newly read records change. The queries that notice the end of a reading are spared,
 * `except` among them: marking a query stale while it is being answered throws the answer away.
 */
export function invalidateAfterIngest(client: QueryClient, except?: QueryKey): void {
  refreshMemoryViews(client);
  const spared = except && hashKey(except);
  void client.invalidateQueries({
    queryKey: queryKeys.sourcesRoot(),
    predicate: ({ queryKey: [, kind], queryHash }) =>
      kind !== "status" && kind !== "activity" && queryHash !== spared,
  });
}

/** How far records are read, followed until none of them is under way. */
export function useSourceStatus(ids: string[]) {
  const client = useQueryClient();
  const queryKey = queryKeys.sourceStatus(ids);
  return useQuery({
    queryKey,
    enabled: ids.length > 0,
    queryFn: async ({ signal }) => {
      const now = await fetchStatuses(ids, signal);
      const wasUnderWay = isUnderWay(client.getQueryData<SourceStatuses>(queryKey));
      if (wasUnderWay && !isUnderWay(now)) invalidateAfterIngest(client);
      return now;
    },
    refetchInterval: ({ state }) => (isUnderWay(state.data) ? FOLLOW_MS : false),
  });
}
