import { useQuery } from "@tanstack/react-query";
import type { DesktopState } from "#api";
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
    queryFn: () => window.kestrilon.getDesktopState(),
    initialData: getBootDesktopState,
    staleTime: Infinity,
  });
}
