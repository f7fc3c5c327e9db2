import { useMutation, useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { externalToolRoutes, type AnswerOf, type BodyOf, type ExternalPermissions } from "#api";
import {
  api,
  errorText,
  i18n,
  queryClient,
  queryKeys,
  refusalCode,
  useFailure,
  useProfiles,
  useSwitchProfile,
} from "#window/lib";
import { toast, useChange } from "#window/ui";

export type ExternalStatus = AnswerOf<typeof externalToolRoutes.status>;

const POLL_MS = 2000;

/** Resolves once a status has arrived that was asked for after now. */
const refreshStatus = () => queryClient.invalidateQueries({ queryKey: queryKeys.externalTools() });

function showError(error: unknown): void {
  const t = i18n.getFixedT(null, "settings", "externalTools");
  const own: Record<string, string> = {
    external_library_paused: t("libraryChanged"),
    external_grant_invalidated: t("libraryChanged"),
    external_busy: t("busy"),
  };
  toast(own[refusalCode(error) ?? ""] ?? errorText(error), "error");
}

/** The status, and the library that the user has chosen. While that is being opened, the last status stays. */
function useStatus(switchingTo: string | undefined) {
  const { data: profiles } = useProfiles();
  const query = useQuery({
    queryKey: queryKeys.externalTools(),
    queryFn: ({ signal }) => api(externalToolRoutes.status, { signal }),
    refetchInterval: POLL_MS,
    staleTime: 0,
  });
  const { data } = query;
  const failure = useFailure(query);
  const [last, setLast] = useState(data);
  if (data && data !== last) setLast(data);

  const profileId = switchingTo ?? profiles?.currentId ?? last?.library.profileId;
  const isSwitching =
    switchingTo !== undefined || (last !== undefined && profileId !== last.library.profileId);
  const isUnavailable = failure !== null && !isSwitching;
  return {
    status: isUnavailable ? undefined : last,
    isUnavailable,
    isSwitching,
    profileId,
    profiles: profiles?.profiles ?? [],
  };
}

/** What the page shows and does. A change counts as running until the status that follows it has arrived. */
export function useExternalTools() {
  const switching = useSwitchProfile();
  const install = useMutation({
    mutationFn: (body: BodyOf<typeof externalToolRoutes.install>) =>
      api(externalToolRoutes.install, { body }).finally(refreshStatus),
  });
  const permit = useChange(
    ({ id, permissions }: { id: string; permissions: ExternalPermissions }) =>
      api(externalToolRoutes.permissions, { params: { id }, body: permissions }).finally(
        refreshStatus,
      ),
    showError,
  );
  const revoke = useChange(async (id: string) => {
    await api(externalToolRoutes.revoke, { params: { id } }).finally(refreshStatus);
    install.reset();
  }, showError);

  function switchLibrary(profileId: string): void {
    switching.mutate([profileId], {
      onSuccess: install.reset,
      onError: showError,
      onSettled: () => void refreshStatus(),
    });
  }
  const shown = useStatus(switching.isPending ? switching.variables[0] : undefined);
  return { ...shown, install, permit, revoke, switchLibrary };
}

export type ExternalTools = ReturnType<typeof useExternalTools>;
