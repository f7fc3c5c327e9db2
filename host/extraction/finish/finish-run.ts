import { diskFullText } from "#disk";
import type { AgentEngine } from "#engine";
import { messages } from "#language";
import { completeRun, publishRun, type RunParams } from "#publishing";
import {
  commitSessionPending,
  pipelineMessages,
  stampExtracted,
  writeGeneratedTitle,
} from "#records";
import type { SourceRecord } from "#store";
import { messageOf, uniqueNames } from "#text";
import { ExtractionFailure, type Attempt } from "../attempt.ts";
import type { RunContext } from "../context/run-context.ts";
import type { RecordText } from "../record-text.ts";
import type { ExtractOutcome } from "../request.ts";
import type { Progress } from "../windows/progress.ts";
import { summarizeDescriptions } from "./descriptions.ts";
import { finalize, type FinalizeResult } from "./finalize.ts";
import { recordIntro } from "./record-intro.ts";
import { resolveRestatements } from "./restatements.ts";

const TAGS_PER_SOURCE = 4;

/** Whether a title made by a model may stand in place of the record's present one. */
export function titleIsGenerated(source: SourceRecord | null): boolean {
  return source?.titleOrigin === "temp" || source?.titleOrigin === "ai";
}

/** Makes memories of what the windows brought, all at once. */
export function publish({ store, runId }: Attempt, windows: number): void {
  let outcomes;
  try {
    outcomes = publishRun(store, runId).result;
  } catch (error) {
    const reason = diskFullText(error) ?? messageOf(error);
    throw new ExtractionFailure(messages(pipelineMessages).publishFailed(reason));
  }
  if (outcomes) console.info(`[extract] published run=${runId} windows=${windows}`);
}

/** Puts in order what several windows said about the same things. */
export async function settleMemories(attempt: Attempt, engine: AgentEngine): Promise<void> {
  const { store, runId } = attempt;
  const counts = await resolveRestatements(attempt, engine);
  const { params } = attempt.require();
  const { groups, merged, independent, undecided, pending } = counts;
  if (groups + pending + independent > 0) {
    console.info(
      `[extract] run=${runId} 复述判定:${groups} 组,并回 ${merged} 条、独立 ${independent} 条、无法确定 ${undecided} 条、未判 ${pending} 条`,
    );
  }
  const isUnsettled = undecided + pending > 0;
  if (isUnsettled || params.restatements) {
    const restatements = isUnsettled ? { undecided, pending } : null;
    const settled: RunParams = { ...params, restatements };
    store.runs.updateRun(runId, { params: settled });
  }
  await summarizeDescriptions(attempt, engine);
}

/** The summary, title and tags of the whole record, and the end of the run. */
export async function finishRun(
  attempt: Attempt,
  engine: AgentEngine,
  context: RunContext,
  { text, length }: RecordText,
  progress: Progress,
  isIncrement: boolean,
): Promise<ExtractOutcome> {
  const { store, runId, signal } = attempt;
  const { sourceId } = attempt.require();
  const isTitleWanted = !isIncrement && titleIsGenerated(store.sources.get(sourceId));
  const hasParts = progress.summaries.length > 1;
  const candidates = byFrequency(progress.tags);
  const own: FinalizeResult =
    hasParts || isTitleWanted
      ? await finalize(engine, progress.summaries, {
          head: text,
          title: isTitleWanted,
          tags: hasParts ? { candidates, known: context.tagNames } : null,
          signal,
        })
      : { summary: progress.summaries[0] ?? "", title: "", tags: [] };
  const whole =
    isIncrement && context.priorSummary && own.summary.trim()
      ? await finalize(engine, [context.priorSummary, own.summary], { signal })
      : own;
  attempt.require();

  const summary = whole.summary || context.priorSummary;
  const tags = uniqueNames(own.tags.length > 0 ? own.tags : candidates).slice(0, TAGS_PER_SOURCE);
  let { tally } = progress;
  const { result: run } = completeRun(store, runId, () => {
    if (own.title) writeGeneratedTitle(store, sourceId, own.title);
    if (tags.length > 0) {
      const tagIds = store.tags.ensure(tags).map(({ tagId }) => tagId);
      if (isIncrement) store.tags.addSourceTags(sourceId, tagIds, "ai");
      else store.tags.replaceSourceTags(sourceId, tagIds, "ai");
    }
    tally = stampExtracted(store, sourceId, tally, summary, {
      accumulate: isIncrement,
      recordIntro: recordIntro(summary, length, whole.fallbackParts),
    });
    // In one transaction with the run's end, so that a crash can't have the same turns read again.
    if (isIncrement) commitSessionPending(store, sourceId);
  });
  if (run.status !== "done") throw new ExtractionFailure(attempt.endedBy());
  return { status: "committed", tally, summary };
}

/** The tags of all windows, the most frequent first. */
function byFrequency(tags: readonly string[]): string[] {
  const names = tags.map((tag) => tag.trim()).filter(Boolean);
  return [...Map.groupBy(names, (name) => name).values()]
    .toSorted((a, b) => b.length - a.length)
    .map(([name]) => name!);
}
