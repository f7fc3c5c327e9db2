import { useQuery } from "@tanstack/react-query";
import type { SessionListItem } from "#harness";
import { HarnessRpcError } from "./harness/index.ts";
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

/**
 * How a list of chats keeps current: it waits patiently for chats that are still starting, retries
 * other failures `retries` times, and is then asked for again and again.
 */
export function sessionListRefresh(retries: number, firstMs: number, longestMs: number) {
  return {
    retry: (failures: number, error: unknown) =>
      failures < (isHarnessStarting(error) ? STARTING_RETRIES : retries),
    retryDelay: (failures: number, error: unknown) =>
      isHarnessStarting(error)
        ? Math.min(2000, 500 * 2 ** failures)
        : Math.min(longestMs, firstMs * 2 ** failures),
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
    retry: 6,
    retryDelay: (failures) => Math.min(4000, 500 * 2 ** failures),
  });
}

/** The user's choice of models, and the model that chats without a choice really use. */
export function useModelPrefs() {
  return useQuery({
    queryKey: queryKeys.modelPrefs(),
    queryFn: () => harness.rpc("prefs/get"),
    retry: 3,
  });
}
