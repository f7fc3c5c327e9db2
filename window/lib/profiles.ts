import { useQuery } from "@tanstack/react-query";
import { queryKeys } from "./query-keys.ts";

/** The libraries of this computer, and which of them is open. */
export function useProfiles() {
  return useQuery({
    queryKey: queryKeys.profiles(),
    queryFn: () => window.kestrilon.profiles.list(),
    staleTime: Infinity,
    retry: 2,
  });
}
