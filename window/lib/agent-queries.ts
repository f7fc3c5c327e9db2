import { queryOptions, skipToken, useQuery } from "@tanstack/react-query";
import type { ModelPrefsPatch, SessionListItem } from "#harness";
import { HarnessRpcError } from "./harness/index.ts";
import { queryClient } from "./query-client.ts";
import { queryKeys } from "./query-keys.ts";
import { harness } from "./server-info.ts";

/** The chats come up after the window: until then every call is refused in this way. */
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

/** How a list of chats keeps current: once it is there, it is asked for again and again. */
export function sessionListRefresh(retries: number, firstMs: number, longestMs: number) {
  return {
    ...patience(retries, firstMs, longestMs),
    refetchInterval: ({ state }: { state: { error: unknown } }) =>
      isHarnessStarting(state.error) ? false : POLL_MS,
  } as const;
}

const PAGE = 200;
const PAGES = 5;

async function allSessions(q: string, archive: "active" | "archived"): Promise<SessionListItem[]> {
  const sessions = new Map<string, SessionListItem>();
  let cursor: string | null = null;
  for (let page = 0; page < PAGES; page++) {
    const search = q ? { q } : {};
    const answer: { sessions: SessionListItem[]; nextCursor: string | null } = await harness.rpc(
      "session/list",
      { archive, limit: PAGE, cursor, ...search },
    );
    // A chat that changed meanwhile moves to the front, and may come twice.
    for (const session of answer.sessions)
      if (!sessions.has(session.sessionId)) sessions.set(session.sessionId, session);
    cursor = answer.nextCursor;
    if (!cursor) break;
  }
  return [...sessions.values()];
}

/** The newest thousand chats, newest first. */
export function useAllAgentSessions(q = "", archive: "active" | "archived" = "active") {
  return useQuery({
    queryKey: queryKeys.agentSessionsAll(q, archive),
    queryFn: () => allSessions(q, archive),
    // While another search loads, the last results stay, but never those of the other list.
    placeholderData: (last, query) => (query?.queryKey[3] === archive ? last : undefined),
    staleTime: 2000,
    ...sessionListRefresh(1, 1000, 1000),
  });
}

/** The agents of this computer. */
export function useAgents() {
  return useQuery({
    queryKey: queryKeys.agents(),
    queryFn: async () => (await harness.rpc("agent/list")).agents,
    staleTime: 60_000,
    ...patience(6, 500, 4000),
  });
}

/** What an agent can think with; null asks nobody. Asking a coding agent starts it. */
export function useAgentModels(provider: string | null) {
  return useQuery({
    queryKey: queryKeys.agentModels(provider),
    queryFn: provider ? () => harness.rpc("agent/models", { provider }) : skipToken,
    staleTime: 600_000,
    ...patience(2, 1000, 4000),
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

/** Changes the user's choice of models; what is left out stays as it is. */
export async function saveModelPrefs(patch: ModelPrefsPatch): Promise<void> {
  const { prefs } = await harness.rpc("prefs/set", { prefs: patch });
  queryClient.setQueryData(modelPrefs.queryKey, (last) => last && { ...last, prefs });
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
