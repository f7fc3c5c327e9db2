import { queryOptions, useQueries, useQuery } from "@tanstack/react-query";
import { routes, type GraphClusterResponse, type GraphView } from "#api";
import { isNotFound, api, nullIfGone, queryKeys } from "#window/lib";

/** The most nodes that the overview shows. */
const BUDGET = 500;
const FRESH_MS = 60_000;
const POLL_MS = 20_000;

/** The whole graph, for readers that draw nothing; without a view, nodes of every class. */
export const graphQuery = (view?: GraphView) =>
  queryOptions({
    queryKey: view ? queryKeys.graphRead(view) : queryKeys.graph(),
    queryFn: ({ signal }) => api(routes.graph.read, { query: { view }, signal }),
    staleTime: FRESH_MS,
  });

export const useGraphQuery = (view?: GraphView, enabled = true) =>
  useQuery({ ...graphQuery(view), enabled });

/** The leading nodes of every cluster. */
export const graphOverviewQuery = (view: GraphView = "knowledge") =>
  queryOptions({
    queryKey: queryKeys.graphOverview(view),
    queryFn: ({ signal }) =>
      api(routes.graph.overview, { query: { budget: BUDGET, view }, signal }),
    staleTime: FRESH_MS,
  });

export const useGraphOverview = (view: GraphView = "knowledge", active = true) =>
  useQuery({ ...graphOverviewQuery(view), refetchInterval: active && POLL_MS });

interface ClusterResult {
  data: GraphClusterResponse | undefined;
  error: unknown;
  isPending: boolean;
  isFetching: boolean;
}

/** One stable function, with which the query library returns the same list until an answer changes. */
const clusterStates = (results: ClusterResult[]) =>
  results.map(({ data, error, isPending, isFetching }) => ({
    data: isNotFound(error) ? undefined : data,
    isPending,
    /** The cluster's root no longer exists, and is not being asked for again. */
    isGone: isNotFound(error) && !isFetching,
  }));

/** All members of each of these clusters, in the order of the ids. */
export function useClusterQueries(
  rootIds: readonly string[],
  view: GraphView = "knowledge",
  active = true,
) {
  return useQueries({
    queries: rootIds.map((rootId) =>
      queryOptions({
        queryKey: queryKeys.graphCluster(rootId, view),
        queryFn: ({ signal }) =>
          api(routes.graph.cluster, {
            params: { rootId },
            query: { budget: BUDGET, view },
            signal,
          }),
        staleTime: FRESH_MS,
        refetchInterval: active && POLL_MS,
        retry: (failures, error) => !isNotFound(error) && failures < 1,
      }),
    ),
    combine: clusterStates,
  });
}

/** Null for a node that no longer exists. */
export function useNodeDetail(nodeId: string | null | undefined, view: GraphView = "knowledge") {
  return useQuery({
    queryKey: queryKeys.graphNode(nodeId ?? "", view),
    queryFn: ({ signal }) =>
      api(routes.graph.node, { params: { nodeId: nodeId ?? "" }, query: { view }, signal }).catch(
        nullIfGone,
      ),
    enabled: Boolean(nodeId),
  });
}

/** The user's own node has no profile. */
export function useEntityProfile(entityId: string) {
  return useQuery({
    queryKey: queryKeys.entityProfile(entityId),
    queryFn: ({ signal }) => api(routes.growth.entityProfile, { params: { entityId }, signal }),
    enabled: entityId !== "" && entityId !== "self",
  });
}

export function useGraphSearch(query: string, view: GraphView) {
  const q = query.trim();
  return useQuery({
    queryKey: queryKeys.graphSearch(query, view),
    queryFn: ({ signal }) => api(routes.graph.search, { query: { q, view, limit: 12 }, signal }),
    enabled: q !== "",
    staleTime: 15_000,
  });
}

/** The user's own node is in every library, and is nothing to look at. */
export const graphIsEmpty = ({ nodes }: { nodes: { nodeId: string }[] }) =>
  nodes.every(({ nodeId }) => nodeId === "self");
