import { useMutation, useQueryClient } from "@tanstack/react-query";
import { errorText, i18n, queryKeys, retrySources, trackIngestJob } from "#window/lib";
import { toast } from "#window/ui";

/** Has records read again: all that can be, in one job. */
export function useRetryAll() {
  const client = useQueryClient();
  return useMutation({
    mutationFn: (sourceIds: string[]) => retrySources(sourceIds),
    onSuccess({ jobId, accepted, rejected }) {
      void client.invalidateQueries({ queryKey: queryKeys.sourcesRoot() });
      const count = accepted.length;
      if (!count) {
        toast(rejected[0]?.reason ?? i18n.t("sidebar:sourceList.nothingToRetry"), "error");
        return;
      }
      toast(i18n.t("sidebar:sourceList.retrying", { count }));
      void trackIngestJob(client, jobId);
    },
    onError: (error) => void toast(errorText(error), "error", 5000),
  });
}
