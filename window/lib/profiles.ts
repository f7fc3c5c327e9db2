import { useIsMutating, useMutation, useQuery } from "@tanstack/react-query";
import { useEffect, useEffectEvent } from "react";
import { DEFAULT_PROFILE, type ProfileList } from "#api";
import { i18n } from "./locale.ts";
import { queryClient } from "./query-client.ts";
import { queryKeys } from "./query-keys.ts";

/** A library's name; until the user renames the first library, it is named in the window's language. */
export function profileLabel(id: string, name: string): string {
  const isUnnamed = id === DEFAULT_PROFILE.id && name === DEFAULT_PROFILE.name;
  return isUnnamed ? i18n.t("ui:profile.defaultName") : name;
}

/** The libraries of this computer, and which of them is open. */
export function useProfiles() {
  return useQuery({
    queryKey: queryKeys.profiles(),
    queryFn: () => window.kestrilon.profiles.list(),
    staleTime: Infinity,
    retry: 2,
  });
}

/** Which library is open, as far as the window has heard. */
export const openLibraryId = (): string | undefined =>
  queryClient.getQueryData<ProfileList>(queryKeys.profiles())?.currentId;

export function useProfileMutation<Args extends unknown[]>(
  operation: (...args: Args) => Promise<ProfileList>,
) {
  return useMutation({
    mutationKey: queryKeys.profiles(),
    mutationFn: (args: Args) => operation(...args),
    onSuccess: (list) => void queryClient.setQueryData(queryKeys.profiles(), list),
  });
}

export const useSwitchProfile = () => useProfileMutation(window.kestrilon.profiles.switch);

/** Whether a change of profiles that this window asked for is under way. */
export const useIsSwitchingProfile = () => useIsMutating({ mutationKey: queryKeys.profiles() }) > 0;

/** Follows the host's list, and calls back whenever another library has been opened. */
export function useProfileSwitch(onSwitch: () => void): void {
  useProfiles(); // A switch is told by the profile that was current before.
  const take = useEffectEvent((list: ProfileList) => {
    const before = queryClient.getQueryData<ProfileList>(queryKeys.profiles());
    queryClient.setQueryData(queryKeys.profiles(), list);
    if (before && before.currentId !== list.currentId) onSwitch();
  });
  useEffect(() => window.kestrilon.profiles.onChange(take), []);
}

/** Drops every answer of the library; screens that are shown ask anew. */
export function resetLibraryQueries(): Promise<void> {
  return queryClient.resetQueries({ predicate: ({ queryKey }) => queryKey[0] !== "desktop" });
}
