/*
 * Takes in texts sent as JSON, stores each one and queues the runs that read them, and reports on
 * the resulting job. A request goes through two phases: first each item is refused, matched to a
 * known record or stored, with waits in between; then, after the last wait, the runs are queued
 * and the job is started in one go. Only the request's own lists carry items from the first phase
 * to the second. Records that have been read already are reported as duplicates and get no run.
 */
import { Hono } from "hono";
import { sourceTitleOf } from "#access";
import {
  INGEST_TEXT_MEDIA,
  ingestRoutes,
  UPLOAD_LIMITS,
  type IngestItem,
  type IngestResponse,
} from "#api";
import { engineWaitReason } from "#engine";
import { stageContent } from "#extraction";
import { enqueueRunNow, getJob, startJob, type IngestQueueEntry } from "#intake";
import { messages } from "#language";
import { contentHashOf, createSource, isTextPartial, noteCapture, type SourceKind } from "#records";
import { newId, type SqliteStoreImpl } from "#store";
import { shortenTitle } from "#text";
import { isOneOf } from "#vocabulary";
import type { RequestState } from "../authentication.ts";
import { notFound } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** Texts come in here; files come by upload. */
export const ingestApp = new Hono<RequestState>();

mount(ingestApp, ingestRoutes.ingest, async ({ store, userId, body: { items, engine } }) => {
  const accepted: (IngestResponse["accepted"][number] & { item: IngestItem })[] = [];
  const duplicates: IngestResponse["duplicates"] = [];
  const rejected: IngestResponse["rejected"] = [];
  let chars = 0;
  // One item after another, because refusalOf needs the characters accepted before it.
  for (const item of items) {
    const title = titleOf(item);
    const reason = refusalOf(item, chars);
    if (reason) {
      rejected.push({ filename: title, reason });
      continue;
    }
    const record = await takeIn(store, item, title);
    // A known record that hasn't been read yet is not a duplicate here: it goes on to be queued
    // like a new one.
    if (record.isRead) {
      duplicates.push({ sourceId: record.sourceId, title: record.title });
    } else {
      // Refused and duplicate items use up none of the total. The content is present, since
      // refusalOf turns away an item without it.
      chars += item.content!.length;
      accepted.push({ sourceId: record.sourceId, title, item });
    }
  }

  const waitReason = await engineWaitReason(engine);
  // No wait from here on: a run that is queued has a job that reads it.
  const entries: IngestQueueEntry[] = [];
  for (const { sourceId, title, item } of accepted) {
    // Looked up again, because another request may have read the same text during the waits above.
    // Such a record moves to the duplicates instead of being read twice.
    const source = store.sources.get(sourceId);
    if (source?.pipelineStats.extractedAt) {
      duplicates.push({ sourceId, title: sourceTitleOf(source) ?? title });
    } else if (source) {
      const { runId } = enqueueRunNow(store, { sourceId, kind: "full", engine }, waitReason);
      entries.push({ sourceId, runId, title, filename: item.filename, content: item.content });
    }
  }
  // Started even when nothing was queued, so the caller gets a job to follow in every case.
  const { jobId } = startJob(store, userId, entries, duplicates.length, rejected.length);
  return {
    jobId,
    accepted: entries.map(({ sourceId, title }) => ({ sourceId, title })),
    duplicates,
    rejected,
  };
});

mount(ingestApp, ingestRoutes.ingestProgress, ({ userId, params }) => {
  const job = getJob(params.jobId);
  // An unknown job and the job of another user get the same answer, so the reply doesn't tell that
  // the job exists.
  if (job?.userId !== userId) throw notFound(messages(routeMessages).jobNotFound(params.jobId));
  const { jobId, stage, statusText, result, errorMessage, connection } = job;
  return { jobId, stage, statusText, result, errorMessage, connection };
});

const TITLE_LENGTH = 24;

function titleOf({ filename, content, uri, mediaType }: IngestItem): string {
  const { audioTitle, untitled } = messages(routeMessages);
  // The first that isn't empty wins. A filename of blanks counts as none and gives way to the
  // start of the text.
  return (
    filename?.trim() ||
    shortenTitle(content?.trim() ?? "", TITLE_LENGTH) ||
    uri ||
    (mediaType === "audio" ? audioTitle : untitled)
  );
}

/**
 * Why an item is refused, if it is. `chars` counts the characters of the texts that the request
 * has brought so far.
 */
function refusalOf({ mediaType, uri, content }: IngestItem, chars: number): string | null {
  const text = messages(routeMessages);
  const { maxCharsPerFile, maxCharsTotal } = UPLOAD_LIMITS;
  if (!isOneOf(INGEST_TEXT_MEDIA, mediaType) || uri) return text.apiTextOnly;
  if (!content) return text.missingContent;
  if (content.length > maxCharsPerFile) return text.tooManyChars(maxCharsPerFile);
  // Both limits are inclusive. A text that would pass the total is refused without being counted,
  // so a shorter one after it can still fit.
  return chars + content.length > maxCharsTotal ? text.tooManyCharsTotal : null;
}

/** The record of a text: the one that holds it already, else a new one with the text stored. */
async function takeIn(
  store: SqliteStoreImpl,
  item: IngestItem,
  title: string,
): Promise<{ sourceId: string; title: string; isRead: boolean }> {
  const { filename, content = "", ingestVia, mediaType } = item;
  const contentHash = await contentHashOf(content);
  const known = store.sources.findDuplicate(filename ?? null, contentHash);
  if (known) {
    // The renewed arrival is noted even if the text was read long ago and nothing else happens.
    noteCapture(store, known, ingestVia);
    const isRead = Boolean(known.pipelineStats.extractedAt);
    // A record with only part of its text gets the full content staged again, so that its next run
    // has something to read.
    if (isTextPartial(known)) await stageContent(store, known.sourceId, newId("ingest"), content);
    return { sourceId: known.sourceId, title: sourceTitleOf(known) ?? title, isRead };
  }
  const sourceId = createSource(store, {
    kind: sourceKindOf(item),
    filename,
    contentHash,
    ...(mediaType === "conversation" && { docFormat: "conversation_md" }),
  });
  // Nothing else keeps a pasted text until its run has read it.
  await stageContent(store, sourceId, newId("ingest"), content);
  return { sourceId, title, isRead: false };
}

function sourceKindOf({ mediaType, ingestVia }: IngestItem): SourceKind {
  // Checked first: a pasted conversation is a conversation, not a text.
  if (mediaType === "conversation") return "conversation";
  if (ingestVia === "paste") return "text";
  if (ingestVia === "mcp") return "mcp";
  return ingestVia === "api" || ingestVia === "pull" ? "api" : "file";
}
