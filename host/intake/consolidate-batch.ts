import { consolidateJob } from "#dictionary";
import { failureForLog, resolveEngine } from "#engine";
import { runEngine } from "#publishing";
import type { SqliteStoreImpl } from "#store";

/**
 * Puts the words and tags that a job's records brought in order, with the model that read the first of
 * them. If that fails they stay as they are.
 */
export async function consolidateBatch(
  store: SqliteStoreImpl,
  jobId: string,
  records: readonly { sourceId: string; runId: string }[],
  signal: AbortSignal,
): Promise<void> {
  const read = records.find(({ runId }) => store.runs.getRun(runId)?.status === "done");
  const getEngine = async () => {
    const { engine } = await resolveEngine(runEngine(store, (read ?? records[0]!).runId));
    return engine;
  };
  try {
    const sourceIds = records.map(({ sourceId }) => sourceId);
    const outcome = await consolidateJob(store, sourceIds, { getEngine }, signal);
    if (!outcome) return;
    const { terms, dropped, merged, kept, tags, tagsRenamed, tagsMerged } = outcome;
    console.info(
      `[ingest] 收尾归并 job=${jobId}:${terms} 词 → 删 ${dropped} · 并 ${merged} · 留 ${kept};${tags} 标签 → 改名 ${tagsRenamed} · 并 ${tagsMerged}`,
    );
  } catch (error) {
    if (signal.aborted) return;
    const reason = failureForLog(error);
    console.error(`[ingest] 收尾归并失败(候选与标签保持原样)job=${jobId}: ${reason}`);
  }
}
