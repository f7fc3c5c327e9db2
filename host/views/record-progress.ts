/*
 * Answers a poll for the state of some records. Runs and word occurrences are read once for all
 * ids, then progressOf builds one entry for each record found; ids without a record are returned
 * as missing.
 */
import type { SourceExtractStatus, SourceStatusResponse } from "#api";
import { connectionOf } from "#intake";
import { displayTitle, extractViewOf, fileNameOf, tallyStored } from "#records";
import type { ReviewOccurrence, SourceRecord, SqliteStoreImpl } from "#store";
import { recordQuestions } from "./dictionary-cards.ts";
import { extractStatusOf, failKindFor, LatestRuns, waitReasonOf } from "./record-status.ts";

/** How far some records are read. The window asks for it every moment while it shows them. */
export function recordProgress(
  store: SqliteStoreImpl,
  wanted: readonly string[],
): SourceStatusResponse {
  // Each id is answered once, in the order in which it was first asked for.
  const sourceIds = [...new Set(wanted)];
  const sources = store.sources.getMany(sourceIds);
  const runs = new LatestRuns(store, sourceIds);
  // Grouped beforehand so that each record is handed its own occurrences; one without any gets an
  // empty list.
  const questions = Map.groupBy(
    store.dictionary.reviewOccurrences(sourceIds),
    ({ sourceId }) => sourceId,
  );
  return {
    items: sourceIds.flatMap((sourceId) => {
      const source = sources.get(sourceId);
      return source ? [progressOf(store, source, runs, questions.get(sourceId) ?? [])] : [];
    }),
    missing: sourceIds.filter((sourceId) => !sources.has(sourceId)),
  };
}

function progressOf(
  store: SqliteStoreImpl,
  source: SourceRecord,
  runs: LatestRuns,
  occurrences: readonly ReviewOccurrence[],
): SourceExtractStatus {
  const { sourceId, mediaType } = source;
  const run = runs.of(sourceId);
  const status = extractStatusOf(source, run);
  const { pendingTotal, items } = recordQuestions(store, sourceId, occurrences);
  // Errors and kinds of failure come from the run alone here, without the stored ones that list
  // items fall back to. The tally stays null until the record is done.
  return {
    sourceId,
    title: displayTitle(source),
    mediaType,
    originalFilename: fileNameOf(source),
    extractStatus: status,
    lastError: status === "failed" || status === "cancelled" ? (run?.error ?? null) : null,
    failKind: status === "failed" ? failKindFor(run?.failKind) : null,
    waitReason: waitReasonOf(run),
    connection: status === "running" ? connectionOf(sourceId) : "online",
    engine: run?.params.engine ?? null,
    windows: runs.windowsOf(sourceId),
    tally: status === "done" ? tallyOf(source) : null,
    extractView: extractViewOf(source),
    pendingDictionaryCount: pendingTotal,
    dictionary: items,
  };
}

function tallyOf({ pipelineStats }: SourceRecord): SourceExtractStatus["tally"] {
  // Picks the fields by name, so whatever else tallyStored may count stays out of the answer.
  const { knowledge, cognition, entity, memories, dropped } = tallyStored(pipelineStats);
  return { knowledge, cognition, entity, memories, dropped };
}
