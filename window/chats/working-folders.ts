import { useQuery } from "@tanstack/react-query";
import { queryClient, queryKeys } from "#window/lib";

const refresh = () => void queryClient.invalidateQueries({ queryKey: queryKeys.recentCwds() });

/** The folders that agents last worked in, newest first. */
export function useRecentCwds() {
  return useQuery({
    queryKey: queryKeys.recentCwds(),
    queryFn: () => window.kestrilon.listRecentCwds(),
    staleTime: 60_000,
  });
}

/** Lets the user choose a working folder; null when nothing was chosen. A refusal is thrown with its reason. */
export async function pickCwd(): Promise<string | null> {
  const choice = await window.kestrilon.pickDirectory();
  if (!choice) return null;
  if ("error" in choice) throw Object.assign(new Error(choice.error), { name: "HostError" });
  refresh();
  return choice.path;
}

/** Puts a folder first among the recent ones; the list keeps its order when that fails. */
export function rememberCwd(path: string): void {
  window.kestrilon.rememberCwd(path).then(refresh, () => {});
}
