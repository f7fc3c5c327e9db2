import { useQueryClient } from "@tanstack/react-query";
import { routes } from "#api";
import { messageOf } from "#text";
import { api, queryKeys, trackIngestJob } from "#window/lib";
import { toast, useChange } from "#window/ui";

const tellRefusal = (error: unknown) => void toast(messageOf(error), "error");

/** Resumes or cancels a run, given by its id. A refusal is told in the server's own words. */
export function useRunControls() {
  const client = useQueryClient();
  const refresh = () => void client.invalidateQueries({ queryKey: queryKeys.sourcesRoot() });
  const recover = useChange(async (runId: string) => {
    const { jobId } = await api(routes.memory.recoverRun, { params: { runId } });
    refresh();
    void trackIngestJob(client, jobId);
  }, tellRefusal);
  const cancel = useChange(async (runId: string) => {
    await api(routes.memory.cancelRun, { params: { runId } });
    refresh();
  }, tellRefusal);
  return { recover, cancel };
}
