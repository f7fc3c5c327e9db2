import { useMutation, useQuery } from "@tanstack/react-query";
import type { DesktopState } from "#api";
import { queryClient } from "./query-client.ts";
import { queryKeys } from "./query-keys.ts";

let atBoot: DesktopState | undefined;

export function setBootDesktopState(state: DesktopState): void {
  atBoot = state;
}

export function getBootDesktopState(): DesktopState | undefined {
  return atBoot;
}

/** What the host remembers about its user; the first screen has it already. */
export function useDesktopState() {
  return useQuery({
    queryKey: queryKeys.desktopState(),
    queryFn: async () => (atBoot = await window.kestrilon.getDesktopState()),
    initialData: getBootDesktopState,
    staleTime: Infinity,
  });
}

/** Takes in an answer of the host; the state from the start must not come back once the query is dropped. */
export function applyDesktopState(state: DesktopState): void {
  atBoot = state;
  queryClient.setQueryData(queryKeys.desktopState(), state);
}

export function useSetIdentity() {
  return useMutation({
    mutationFn: (change: Partial<DesktopState["identity"]>) => window.kestrilon.setIdentity(change),
    onSuccess: applyDesktopState,
  });
}
