import {
  queryOptions,
  skipToken,
  useInfiniteQuery,
  useQueries,
  useQuery,
} from "@tanstack/react-query";
import type { AgentInfo, ModelPrefsPatch, SessionListItem } from "#harness";
import { HarnessRpcError } from "./harness/index.ts";
import { queryClient } from "./query-client.ts";
import { queryKeys } from "./query-keys.ts";
import { harness } from "./server-info.ts";

/** The chat service starts after the window; until then it refuses every call with this error. */
export function isHarnessStarting(error: unknown): boolean {
  return (
    error instanceof HarnessRpcError &&
    error.code === -32000 &&
    error.message === "harness_not_ready"
  );
}

const STARTING_RETRIES = 24;
const POLL_MS = 3000;

/** Waits patiently for chats that are still starting, and retries other failures `retries` times. */
function patience(retries: number, firstMs: number, longestMs: number) {
  return {
    retry: (failures: number, error: Error) =>
      failures < (isHarnessStarting(error) ? STARTING_RETRIES : retries),
    retryDelay: (failures: number, error: Error) =>
      isHarnessStarting(error)
        ? Math.min(2000, 500 * 2 ** failures)
        : Math.min(longestMs, firstMs * 2 ** failures),
  };
}

/** How a list of chats keeps current: by polling, except for a search, which reads every chat's log. */
export function sessionListRefresh(retries: number, firstMs: number, longestMs: number, q = "") {
  return {
    ...patience(retries, firstMs, longestMs),
    refetchInterval: ({ state }: { state: { error: unknown } }) =>
      q || isHarnessStarting(state.error) ? false : POLL_MS,
  } as const;
}

type Archive = "active" | "archived";
type SessionPage = { sessions: SessionListItem[]; nextCursor: string | null };

const listSessions = (q: string, archive: Archive, limit: number, cursor: string | null) =>
  harness.rpc("session/list", { archive, limit, cursor, ...(q && { q }) });

/** A chat that changed between two pages has moved to the front, and may have come twice. */
function joinPages({ pages }: { pages: SessionPage[] }): SessionListItem[] {
  const seen = new Set<string>();
  return pages
    .flatMap(({ sessions }) => sessions)
    .filter(({ sessionId }) => !seen.has(sessionId) && seen.add(sessionId));
}

const ALL_PAGE = 200;
const ALL_PAGES = 5;

async function allSessions(q: string): Promise<SessionListItem[]> {
  const pages: SessionPage[] = [];
  do pages.push(await listSessions(q, "active", ALL_PAGE, pages.at(-1)?.nextCursor ?? null));
  while (pages.length < ALL_PAGES && pages.at(-1)?.nextCursor);
  return joinPages({ pages });
}

/** The newest thousand chats that are not archived, newest first. While another search loads, the last results stay. */
export function useAllAgentSessions(q = "", enabled = true) {
  return useQuery({
    queryKey: queryKeys.agentSessionsAll(q),
    queryFn: () => allSessions(q),
    placeholderData: (last, query) => (query?.queryKey[4] === q ? undefined : last),
    staleTime: 2000,
    enabled,
    ...sessionListRefresh(1, 1000, 1000, q),
  });
}

/** Chats page by page, newest first. */
export function useAgentSessions(q: string, archive: Archive, enabled = true) {
  return useInfiniteQuery({
    queryKey: queryKeys.agentSessions(q, archive),
    queryFn: ({ pageParam }) => listSessions(q, archive, 30, pageParam),
    initialPageParam: null as string | null,
    getNextPageParam: ({ nextCursor }) => nextCursor,
    select: joinPages,
    placeholderData: (last, query) =>
      query?.queryKey[3] === archive && query.queryKey[4] !== q ? last : undefined,
    staleTime: 2000,
    enabled,
    ...sessionListRefresh(6, 500, 4000, q),
  });
}

export const refreshSessionLists = () =>
  queryClient.invalidateQueries({ queryKey: queryKeys.agentSessionsRoot() });

/** The agents of this computer. */
export function useAgents() {
  return useQuery({
    queryKey: queryKeys.agents(),
    queryFn: async () => (await harness.rpc("agent/list")).agents,
    staleTime: 60_000,
    ...patience(6, 500, 4000),
  });
}

const agentModels = (provider: string | null) =>
  queryOptions({
    queryKey: queryKeys.agentModels(provider),
    queryFn: provider ? () => harness.rpc("agent/models", { provider }) : skipToken,
    staleTime: 600_000,
    ...patience(2, 1000, 4000),
  });

/** The models of an agent; null asks nobody. Asking a coding agent starts it. */
export const useAgentModels = (provider: string | null) => useQuery(agentModels(provider));

/** Keeps the catalogues of all available agents loaded, so that no menu waits for one. */
export function useAllAgentModels(agents: readonly AgentInfo[] = []): void {
  useQueries({
    queries: agents.filter(({ available }) => available).map(({ name }) => agentModels(name)),
  });
}

export function useSkills() {
  return useQuery({
    queryKey: queryKeys.skills(),
    queryFn: async () => (await harness.rpc("skill/list")).skills,
    staleTime: Infinity,
    ...patience(3, 1000, 4000),
  });
}

/** Every vendor of models, with or without a key. */
export function useProviders() {
  return useQuery({
    queryKey: queryKeys.providers(),
    queryFn: async () => (await harness.rpc("provider/list")).providers,
    ...patience(3, 1000, 4000),
  });
}

const modelPrefs = queryOptions({
  queryKey: queryKeys.modelPrefs(),
  queryFn: () => harness.rpc("prefs/get"),
  ...patience(3, 1000, 4000),
});

/** The user's choice of models, and the model that chats without a choice really use. */
export function useModelPrefs() {
  return useQuery(modelPrefs);
}

/** The default model; `stale` when it is the user's choice and can no longer be used. */
export function useEffectiveDefaultModel() {
  return useQuery({
    ...modelPrefs,
    select: ({ prefs, effectiveDefaultModel, defaultModelStale: stale }) => ({
      id: stale ? prefs.defaultModel : effectiveDefaultModel,
      stale,
    }),
  });
}

/** Asks the host anew. Chats that are still starting are waited for; any other failure is final. */
export function readModelPrefs() {
  return queryClient.fetchQuery({
    queryKey: [...queryKeys.modelPrefs(), "now"],
    queryFn: () => harness.rpc("prefs/get"),
    staleTime: 0,
    gcTime: 0,
    ...patience(0, 0, 0),
  });
}

/** Changes the user's choice of models; what is left out stays as it is. */
export async function saveModelPrefs(patch: ModelPrefsPatch): Promise<void> {
  const { prefs } = await harness.rpc("prefs/set", { prefs: patch });
  queryClient.setQueryData(
    modelPrefs.queryKey,
    (last) =>
      last && {
        ...last,
        prefs,
        effectiveDefaultModel: prefs.defaultModel ?? last.effectiveDefaultModel,
      },
  );
}

const refresh = (queryKey: readonly unknown[], exact = true) =>
  queryClient.invalidateQueries({ queryKey, exact });

/**
 * Resolves once the window knows what a change of keys, endpoints or the default model has changed.
 * The coding agents' own models are no part of that: asking for them starts their programs.
 */
export async function refreshModelCatalog({ codingAgents = false } = {}): Promise<void> {
  await Promise.all([
    // The catalogue asks the vendors; their list then tells how many models they have.
    refresh(queryKeys.agentModels("kestrilon")).then(() => refresh(queryKeys.providers())),
    refresh(queryKeys.agents(), !codingAgents),
    refresh(queryKeys.modelPrefs()),
  ]);
}
