import { QueryClient } from "@tanstack/react-query";

/**
 * Everything that the window knows from server and host. Both are on this computer, so being
 * offline holds nothing back.
 */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      staleTime: 30_000,
      gcTime: 600_000,
      retry: 1,
      refetchOnWindowFocus: false,
      networkMode: "always",
    },
    mutations: { retry: false, networkMode: "always" },
  },
});

/** Refetches every failed query on the screen: one failure of the host usually hits many. Fails if one fails again. */
export const readFailedAgain = (): Promise<void> =>
  queryClient.refetchQueries(
    { type: "active", predicate: ({ state }) => state.status === "error" },
    { throwOnError: true },
  );
