/*
 * Turns stored records into list items. sourceListItems fetches runs, tags and counts for the
 * whole list at once and hands each record its share. toSourceListItem takes no store and combines
 * a record with the facts it is given, so a caller with facts of its own can use it directly.
 */
import type { SourceListItem } from "#api";
import { connectionOf } from "#intake";
import type { Run } from "#publishing";
import { cliOriginOf, displayTitle, fileNameOf } from "#records";
import type { SourceRecord, SqliteStoreImpl } from "#store";
import {
  extractedAtOf,
  extractStatusOf,
  failKindFor,
  lastErrorOf,
  LatestRuns,
  waitReasonOf,
} from "./record-status.ts";

/** What a list shows of a record that the record itself does not hold. */
export type RecordFacts = {
  run: Run | null;
  windows: SourceListItem["windows"];
  tags: string[];
  assetCount: number;
  pendingDictionaryCount: number;
};

/** Records as lists show them. What belongs to them is read for all of them together. */
export function sourceListItems(
  store: SqliteStoreImpl,
  sources: readonly SourceRecord[],
  options: {
    /**
     * No ids are passed to the node count then, and assetCount falls back to 0 even for records
     * that support nodes.
     */
    withoutAssets?: boolean;
    /** The number of words that wait in each record, where the caller lists many pages. */
    questions?: ReadonlyMap<string, number>;
  } = {},
): SourceListItem[] {
  const sourceIds = sources.map(({ sourceId }) => sourceId);
  const runs = new LatestRuns(store, sourceIds);
  const tags = store.tags.listForSources(sourceIds);
  const assets = store.contributions.countNodesBySource(options.withoutAssets ? [] : sourceIds);
  const questions = options.questions ?? store.dictionary.countPendingBySources(sourceIds);
  return sources.map((source) => {
    const { sourceId } = source;
    return toSourceListItem(source, {
      run: runs.of(sourceId),
      windows: runs.windowsOf(sourceId),
      tags: (tags.get(sourceId) ?? []).map(({ name }) => name),
      assetCount: assets.get(sourceId) ?? 0,
      pendingDictionaryCount: questions.get(sourceId) ?? 0,
    });
  });
}

export function toSourceListItem(source: SourceRecord, facts: RecordFacts): SourceListItem {
  // What remains in shown are the tags and the two counts, which go into the item unchanged.
  const { run, windows, ...shown } = facts;
  const status = extractStatusOf(source, run);
  // The run's error is shown only after such an end; otherwise, or when the run has none, the
  // error stored with the record is used.
  const hasEndedEarly = status === "failed" || status === "cancelled";
  const cli = cliOriginOf(source);
  // Only two values are passed on; for others the item has no such key at all.
  const { externalClient } = source.pipelineStats;
  // A failed record takes its kind of failure from the run first, and from the stored stats where
  // the run has none that is known.
  return {
    sourceId: source.sourceId,
    title: displayTitle(source),
    titleOrigin: source.titleOrigin,
    originalFilename: fileNameOf(source),
    mediaType: source.mediaType,
    ingestVia: source.ingestVia,
    originStatus: source.originStatus,
    capturedAt: source.capturedAt,
    sizeBytes: source.sizeBytes,
    durationSec: source.durationSec,
    chunkCount: source.chunkCount,
    ...shown,
    extractedAt: extractedAtOf(source),
    extractStatus: status,
    lastError: (hasEndedEarly && run?.error) || lastErrorOf(source),
    failKind:
      status === "failed"
        ? (failKindFor(run?.failKind) ?? failKindFor(source.pipelineStats.failKind))
        : null,
    waitReason: waitReasonOf(run),
    connection: status === "running" ? connectionOf(source.sourceId) : "online",
    cliOrigin: cli && { kind: cli.kind, cwd: cli.cwd },
    ...((externalClient === "claude" || externalClient === "codex") && { externalClient }),
    runId: run?.runId ?? null,
    windows,
  };
}
