/*
 * Puts together the page of one record and serves its text in chunks. Runs, questions and
 * supported nodes are read first, because the list item needs their counts and the processing
 * steps need the finished item. Whole pages and single chunks go through toBody, which marks
 * erased passages and adds the time at which a turn was spoken. These times come from the
 * transcript and are kept per store for the last record, until its stamp changes.
 */
import type { SourceChunk, SourceDetail } from "#api";
import { recordIntro } from "#extraction";
import { TOMBSTONE } from "#managing";
import { lacksLabel, readTranscript, summaryOf, turnOffsetsOf } from "#records";
import type { ChunkPage, ChunkRecord, SourceRecord, SqliteStoreImpl } from "#store";
import { nodeKindLabel } from "#vocabulary";
import { recordQuestions } from "./dictionary-cards.ts";
import { displayFamilyOf } from "./graph-items.ts";
import { toSourceListItem } from "./record-items.ts";
import { LatestRuns } from "./record-status.ts";
import { recordSteps } from "./record-steps.ts";

/** A record's page, with the beginning of its text. */
export function sourceDetail(
  store: SqliteStoreImpl,
  source: SourceRecord,
  bodyLimit: number,
): SourceDetail {
  const { sourceId, contentVersion, chunkCount } = source;
  const runs = new LatestRuns(store, [sourceId]);
  const questions = recordQuestions(store, sourceId);
  const assets = supportedNodes(store, sourceId);
  const item = toSourceListItem(source, {
    run: runs.of(sourceId),
    windows: runs.windowsOf(sourceId),
    tags: store.tags.listForSource(sourceId).map(({ name }) => name),
    assetCount: assets.length,
    pendingDictionaryCount: questions.pendingTotal,
  });
  // A bodyLimit of 0 leaves the body empty while bodyTotal still tells the number of chunks.
  // bodyVersion changes with the content version, the chunk count or the redactions: version 2
  // with 14 chunks and one redaction gives "2.14.1".
  return {
    ...item,
    userTitle: source.userTitle,
    generatedTitle: source.generatedTitle,
    titleHistory: source.titleHistory,
    mime: source.mime,
    hasOriginal: source.originStatus === "intact" && Boolean(source.uri),
    contentHash: source.contentHash,
    wordCount: source.wordCount,
    docFormat: source.docFormat,
    sensitiveFlags: source.sensitiveFlags,
    steps: recordSteps({ source, item, assets }),
    ...summaries(store, source),
    dictionary: questions.items,
    captures: store.sources
      .listCaptures(sourceId)
      .map(({ capturedAt, ingestVia, note }) => ({ capturedAt, ingestVia, note })),
    assets,
    memoryEvents: store.memory
      .listBySourceRef(sourceId)
      .map(({ eventId, title, occurredAt, subjectKind, actionStatus }) => {
        return { eventId, title, occurredAt, subjectKind, actionStatus };
      }),
    body: bodyLimit > 0 ? bodyPage(store, source, { limit: bodyLimit }) : [],
    bodyTotal: chunkCount,
    bodyVersion: [contentVersion, chunkCount, store.privacy.countRedactions(sourceId)].join("."),
  };
}

/** The nodes that rest on the record at present. */
function supportedNodes(store: SqliteStoreImpl, sourceId: string): SourceDetail["assets"] {
  const nodeIds = store.contributions.nodeIdsOfSource(sourceId);
  const nodes = store.graph.getNodes(nodeIds);
  // Goes by the ids rather than the map to keep their order; an id whose node is gone is left out.
  return nodeIds.flatMap((nodeId) => {
    const node = nodes.get(nodeId);
    if (!node) return [];
    const { name, assetClass, kind, lifecycleStatus, candidateReason, provisional } = node;
    const nodeKind = nodeKindLabel(assetClass, kind);
    const kinds = { nodeKind, assetClass, kind, displayFamily: displayFamilyOf(node) };
    return [{ nodeId, name, ...kinds, lifecycleStatus, candidateReason, provisional }];
  });
}

function summaries(
  store: SqliteStoreImpl,
  { sourceId, contentVersion, pipelineStats, wordCount }: SourceRecord,
): Pick<SourceDetail, "summary" | "recordIntro"> {
  const [first] = store.chunks.listBySource(sourceId, { contentVersion, limit: 1 });
  // An empty summary counts as none, so the first chunk's stands in, and then an empty text.
  const summary = summaryOf(pipelineStats) || (first?.summary ?? "");
  const { recordIntro: written } = pipelineStats;
  // Points without an overview were made of the windows' summaries, which are not kept. Others were cut shorter once.
  if (typeof written === "string" && written.startsWith("- "))
    return { summary, recordIntro: written };
  // The text is measured only where no word count is stored; a count of 0 is kept.
  const length = wordCount ?? store.chunks.textLength(sourceId, contentVersion);
  return { summary, recordIntro: recordIntro(summary, length) };
}

/** A stretch of the record's text as it is now. */
export function bodyPage(
  store: SqliteStoreImpl,
  source: SourceRecord,
  page: Pick<ChunkPage, "after" | "limit">,
): SourceChunk[] {
  const { sourceId, contentVersion } = source;
  // The version stands last so that nothing in page can replace it.
  return toBody(store, source, store.chunks.listBySource(sourceId, { ...page, contentVersion }));
}

/** One chunk of the record's text as it is now, or null. */
export function bodyChunk(
  store: SqliteStoreImpl,
  source: SourceRecord,
  chunkId: string,
): SourceChunk | null {
  const chunk = store.chunks.get(chunkId);
  // An id that finds nothing ends here too, since undefined equals no source id.
  if (chunk?.sourceId !== source.sourceId) return null;
  // A chunk of another version is not part of the text as it is now.
  if (chunk.contentVersion !== source.contentVersion) return null;
  // toBody returns one entry for each chunk, so the first is there.
  return toBody(store, source, [chunk])[0]!;
}

function toBody(
  store: SqliteStoreImpl,
  source: SourceRecord,
  chunks: readonly ChunkRecord[],
): SourceChunk[] {
  const offsets = turnOffsets(store, source);
  return chunks.map((chunk) => {
    // What the anchor says about continuation wins, even false; the guess from the label is used
    // only where it is missing.
    const { chunkId, ordinal, content, createdAt, anchor } = chunk;
    // Older records don't say it, and a label may have been erased.
    const seemsToGoOn = lacksLabel(chunk) && !content.trimStart().startsWith(TOMBSTONE);
    return {
      chunkId,
      ordinal,
      content,
      redacted: content.includes(TOMBSTONE),
      createdAt,
      continuesTurn: anchor.continuation ?? seemsToGoOn,
      offsetMs: offsets?.get(chunkId) ?? null,
    };
  });
}

type Offsets = Map<string, number> | null;

/** Of the record that was read last: its pages are asked for one after another. */
const lastOffsets = new WeakMap<SqliteStoreImpl, { stamp: string; offsets: Offsets }>();

/** When each turn of a recorded conversation was spoken; null for every other record. */
function turnOffsets(
  store: SqliteStoreImpl,
  { sourceId, mediaType, docFormat, uri }: SourceRecord,
): Offsets {
  if (mediaType !== "audio" || docFormat !== "conversation_md" || !uri) return null;
  // A further redaction or a new chunk stamp makes the offsets be worked out again.
  const stamp = [
    sourceId,
    store.chunks.stampOf(sourceId),
    store.privacy.countRedactions(sourceId),
  ].join();
  const last = lastOffsets.get(store);
  // Missing offsets are not reused: as long as the transcript gives none, each call tries again.
  if (last?.stamp === stamp && last.offsets) return last.offsets;
  const transcript = readTranscript(uri);
  const offsets = transcript && turnOffsetsOf(transcript, store.chunks.listBySource(sourceId));
  // Replaces the entry of the record before, so one entry per store is held.
  lastOffsets.set(store, { stamp, offsets });
  return offsets;
}
