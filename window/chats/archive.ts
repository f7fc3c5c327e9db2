import { useIsMutating, useMutation, type MutationFilters } from "@tanstack/react-query";
import type { SessionActivity, SessionHeader } from "#harness";
import {
  applyAgentSessionHeader,
  harness,
  i18n,
  queryKeys,
  refreshSessionLists,
} from "#window/lib";
import { toast, toastError } from "#window/ui";

interface ArchiveChange {
  sessionId: string;
  archived: boolean;
}

export const isSessionArchived = ({ archivedAt }: Pick<SessionHeader, "archivedAt">): boolean =>
  typeof archivedAt === "number";

export const canArchiveSession = ({ status, waiting }: SessionActivity): boolean =>
  status !== "running" && !waiting;

/** Archives a chat or restores it; every view of the chat shows the answer at once. */
export function useSetSessionArchived() {
  return useMutation({
    mutationKey: queryKeys.agentArchiveMutation(),
    mutationFn: ({ sessionId, archived }: ArchiveChange) =>
      harness.rpc(archived ? "session/archive" : "session/unarchive", { sessionId }),
    onSuccess({ header }, { sessionId, archived }) {
      applyAgentSessionHeader(sessionId, header);
      void refreshSessionLists();
      toast(
        i18n.t(archived ? "agent:sessionList.archived" : "agent:sessionList.restored"),
        "success",
      );
    },
    onError: toastError,
  });
}

/** Selects the archiving and restoring of one chat. */
export const sessionArchiveMutationFilters = (sessionId: string | null): MutationFilters => ({
  mutationKey: queryKeys.agentArchiveMutation(),
  predicate: ({ state }) => (state.variables as ArchiveChange | undefined)?.sessionId === sessionId,
});

export const useSessionArchivePending = (sessionId: string | null): boolean =>
  useIsMutating(sessionArchiveMutationFilters(sessionId)) > 0;
