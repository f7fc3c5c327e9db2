import { randomUUID } from "node:crypto";
import { PlovikMeetingPackage, type PlovikImportReceipt } from "#api";
import { engineWaitReason } from "#engine";
import { nowIso, type PlovikMeetingState, type SqliteStoreImpl } from "#store";
import type { RunStatus } from "#vocabulary";
import { enqueueRunNow } from "../enqueue-run.ts";
import { startJob } from "../jobs.ts";
import type { IngestQueueEntry } from "../queue-entry.ts";
import {
  asMaterials,
  contentFields,
  DEFAULT_MEETING_TITLE,
  insertMeetingChunks,
  meetingText,
  reportContext,
  revisionHashes,
} from "./meeting-text.ts";

/** States in which a run can still begin again, and then reads its parameters anew. */
const RERUN_LATER = new Set<RunStatus>(["waiting", "failed", "cancelled", "interrupted"]);

type Delivery = { snapshot: PlovikMeetingPackage } & ReturnType<typeof revisionHashes>;
type Imported = { receipt: PlovikImportReceipt; entry?: IngestQueueEntry };

/** Settles once the delivery is safe on the disk: with the receipt, the service may delete its copy. */
export async function importPlovikDelivery(
  store: SqliteStoreImpl,
  request: { userId: string; package: unknown; signal?: AbortSignal },
): Promise<PlovikImportReceipt> {
  const snapshot = PlovikMeetingPackage.parse(request.package);
  request.signal?.throwIfAborted();
  const waitReason = await engineWaitReason();
  request.signal?.throwIfAborted();

  const delivery = { snapshot, ...revisionHashes(snapshot) };
  const { receipt, entry } = store.transaction(
    (): Imported => {
      const { sourceNamespace, ownerId, meetingId } = snapshot;
      const state = store.plovik.find(sourceNamespace, ownerId, meetingId);
      if (state) return { receipt: addRevision(store, state, delivery) };
      return addMeeting(store, delivery, waitReason);
    },
    { durable: true },
  );
  if (entry) startJob(store, request.userId, [entry], 0, 0);
  return receipt;
}

function addMeeting(
  store: SqliteStoreImpl,
  delivery: Delivery,
  waitReason: "no_model" | null,
): Imported {
  const { snapshot, contentHash } = delivery;
  const { title, sourceNamespace, ownerId, meetingId, revision, sequence } = snapshot;
  const sourceId = randomUUID();
  const written = meetingText(snapshot);
  const now = nowIso();
  store.sources.insert({
    ...contentFields(snapshot, written.text, contentHash),
    sourceId,
    mediaType: "conversation",
    ingestVia: "api",
    docFormat: "conversation_md",
    originalFilename: null,
    userTitle: null,
    generatedTitle: title ?? null,
    titleOrigin: title ? "source" : "temp",
    titleHistory: [],
    originStatus: "intact",
    pipelineStats: {},
    sensitiveFlags: [],
    scope: { level: "task" },
    originSessionId: null,
    contentVersion: 1,
    coverage: { anchors: [] },
    capturedAt: now,
    createdAt: now,
    updatedAt: now,
  });
  insertMeetingChunks(store, { sourceId, contentVersion: 1 }, snapshot, written);
  const context = reportContext(snapshot);
  const { runId } = enqueueRunNow(store, { sourceId, kind: "full", context }, waitReason);
  const state = {
    ...asMaterials(snapshot),
    sourceId,
    sourceNamespace,
    ownerId,
    meetingId,
    latestSequence: sequence,
    activeRevision: revision,
    pendingRevision: null,
    runId,
  };
  const receipt = record(store, state, delivery, "created");
  if (waitReason) return { receipt };
  const name = title ?? DEFAULT_MEETING_TITLE;
  return { receipt, entry: { sourceId, runId, title: name, content: written.text, context } };
}

function addRevision(
  store: SqliteStoreImpl,
  state: PlovikMeetingState,
  delivery: Delivery,
): PlovikImportReceipt {
  const { sourceId, activeRevision, pendingRevision } = state;
  const { snapshot } = delivery;
  const { revision, sequence } = snapshot;
  const isNewer = BigInt(sequence) > BigInt(state.latestSequence);

  const known = store.plovik.revision(sourceId, revision);
  if (known) {
    if (known.contentHash !== delivery.contentHash) throw new Error("plovik_revision_conflict");
    if (isNewer) store.plovik.put({ ...state, latestSequence: sequence });
    return { ...known.receipt, sequence, outcome: "duplicate", activeRevision, pendingRevision };
  }
  if (!isNewer) return record(store, state, delivery, "stale");

  const moved = { ...state, ...asMaterials(snapshot), latestSequence: sequence };
  if (store.plovik.revision(sourceId, activeRevision)?.transcriptHash !== delivery.transcriptHash) {
    return record(store, { ...moved, pendingRevision: revision }, delivery, "pending_confirmation");
  }
  const run = store.runs.latestRun(sourceId);
  if (run && RERUN_LATER.has(run.status)) {
    const params = { ...run.params, context: reportContext(snapshot) };
    store.runs.updateRun(run.runId, { params });
  }
  return record(store, { ...moved, pendingRevision: null }, delivery, "materials_updated");
}

/** Keeps a revision that came for the first time, and the state that it leaves. */
function record(
  store: SqliteStoreImpl,
  state: PlovikMeetingState,
  delivery: Delivery,
  outcome: PlovikImportReceipt["outcome"],
): PlovikImportReceipt {
  const { sourceId, meetingId, runId, activeRevision, pendingRevision } = state;
  const { revision, sequence } = delivery.snapshot;
  const receipt = {
    sourceId,
    meetingId,
    revision,
    sequence,
    durable: true as const,
    outcome,
    runId,
    activeRevision,
    pendingRevision,
  };
  store.plovik.put(state);
  store.plovik.insertRevision({ ...delivery, sourceId, revision, receipt });
  return receipt;
}
