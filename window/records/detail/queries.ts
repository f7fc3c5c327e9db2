import { skipToken, useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { routes, type DeletionMode, type SourceDetail } from "#api";
import {
  isNotFound,
  api,
  invalidateAfterIngest,
  queryKeys,
  refreshMemoryViews,
  retrySource,
  trackIngestJob,
} from "#window/lib";

const POLL_MS = 1500;

/** Whether a record is being read or stands in the line; one that waits for a model does not. */
export const inFlight = (detail: Pick<SourceDetail, "extractStatus"> | undefined): boolean =>
  detail?.extractStatus === "queued" || detail?.extractStatus === "running";

/** A record without its text, followed while it is read. */
export function useSourceDetail(sourceId: string | null | undefined) {
  const client = useQueryClient();
  const queryKey = queryKeys.sourceDetail(sourceId ?? "");
  return useQuery({
    queryKey,
    queryFn: sourceId
      ? async ({ signal }) => {
          const question = { params: { sourceId }, query: { bodyLimit: 0 }, signal };
          const detail = await api(routes.sources.detail, question);
          const wasInFlight = inFlight(client.getQueryData<SourceDetail>(queryKey));
          if (wasInFlight && !inFlight(detail)) invalidateAfterIngest(client, queryKey);
          return detail;
        }
      : skipToken,
    retry: (failures, error) => failures < 1 && !isNotFound(error),
    refetchInterval: ({ state }) => inFlight(state.data) && !isNotFound(state.error) && POLL_MS,
  });
}

/** Sets a record's title or replaces its tags; it ends when the records have been refreshed. */
export function useUpdateSource(sourceId: string) {
  const client = useQueryClient();
  return useMutation({
    mutationFn: (body: { title?: string; tags?: string[] }) =>
      api(routes.sources.rename, { params: { sourceId }, body }),
    onSuccess(_, { tags }) {
      const key = queryKeys.sourceDetail(sourceId);
      if (tags) client.setQueryData<SourceDetail>(key, (detail) => detail && { ...detail, tags });
      return client.invalidateQueries({ queryKey: queryKeys.sourcesRoot() });
    },
  });
}

export function useDeleteSource() {
  const client = useQueryClient();
  return useMutation({
    mutationFn: ({ sourceId, mode }: { sourceId: string; mode: DeletionMode }) =>
      api(routes.sources.delete, { body: { sourceIds: [sourceId], mode, confirmCount: 1 } }),
    onSuccess(_, { sourceId }) {
      client.removeQueries({ queryKey: queryKeys.sourceBody(sourceId) });
      void client.invalidateQueries({ queryKey: queryKeys.sourcesRoot() });
      refreshMemoryViews(client);
    },
  });
}

/** Reads a record again and follows the job, also after its view has gone. */
export function useRetrySource(sourceId: string) {
  const client = useQueryClient();
  return useMutation({
    mutationFn: () => retrySource(sourceId),
    onSuccess({ jobId }) {
      void client.invalidateQueries({ queryKey: queryKeys.sourcesRoot() });
      void trackIngestJob(client, jobId);
    },
  });
}

/** What deleting a record would take with it; asked anew whenever it is wanted. */
export function useDeletionPreview(sourceId: string, enabled: boolean) {
  return useQuery({
    queryKey: queryKeys.deletionPreview(sourceId),
    queryFn: ({ signal }) =>
      api(routes.sources.previewDeletion, { body: { sourceIds: [sourceId] }, signal }),
    enabled: enabled && sourceId !== "",
    retry: false,
    staleTime: 0,
  });
}
