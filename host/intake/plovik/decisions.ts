// What the user decides about a newer version of a meeting whose transcript differs.
import type { PlovikPendingConfirmed, PlovikPendingRejected } from "#api";
import { engineWaitReason } from "#engine";
import { cancelRun } from "#publishing";
import { retireChunkVersion } from "#records";
import { nowIso, type SqliteStoreImpl } from "#store";
import { enqueueRunNow } from "../enqueue-run.ts";
import { startJob } from "../jobs.ts";
import {
  asMaterials,
  contentFields,
  DEFAULT_MEETING_TITLE,
  insertMeetingChunks,
  meetingText,
  reportContext,
} from "./meeting-text.ts";

type Refusal = "plovik_meeting_not_found" | "plovik_pending_changed" | "plovik_source_busy";

export class PlovikPendingError extends Error {
  override readonly name = "PlovikPendingError";
  readonly code: Refusal;

  constructor(code: Refusal) {
    super(code);
    this.code = code;
  }
}

/** `revision`: the one that the user has seen. */
type Decision = { sourceId: string; revision: string };

/**
 * Both decisions call this inside their transaction, so the state they check is the one they
 * change. If the user saw r2 but r3 is pending by now, the decision is refused.
 */
function pendingState(store: SqliteStoreImpl, { sourceId, revision }: Decision) {
  const state = store.plovik.get(sourceId);
  const source = store.sources.get(sourceId);
  if (!state || !source) throw new PlovikPendingError("plovik_meeting_not_found");
  const pending = state.pendingRevision === revision && store.plovik.revision(sourceId, revision);
  if (!pending) throw new PlovikPendingError("plovik_pending_changed");
  return { state, source, pending };
}

/** The newer transcript becomes the record's text and is read; until then the old memories stand. */
export async function confirmPlovikPending(
  store: SqliteStoreImpl,
  decision: Decision & { userId: string },
): Promise<PlovikPendingConfirmed> {
  const { userId, sourceId, revision: activeRevision } = decision;
  // Asked beforehand because the transaction's callback is synchronous and can't await the answer.
  const waitReason = await engineWaitReason();
  const { contentVersion, entry } = store.transaction(() => {
    const { state, source, pending } = pendingState(store, decision);
    const last = store.runs.latestRun(sourceId);
    // enqueueRunNow would hand back a live run instead of making one, and the new text would be
    // tied to a run begun for the old.
    if (last?.status === "queued" || last?.status === "running") {
      throw new PlovikPendingError("plovik_source_busy");
    }
    // The new run replaces a waiting one anyway, but recovery would resume an interrupted one,
    // with the old text.
    if (last?.status === "interrupted") cancelRun(store, last.runId);

    const { snapshot, contentHash } = pending;
    // From version 3, the chunks of 3 are retired and the new ones are inserted under 4.
    const contentVersion = source.contentVersion + 1;
    const written = meetingText(snapshot);
    // A title that the user gave wins, so the snapshot's title is not even stored then.
    const generatedTitle = source.userTitle ? undefined : snapshot.title;
    retireChunkVersion(store, sourceId, source.contentVersion);
    store.sources.update(sourceId, {
      ...contentFields(snapshot, written.text, contentHash),
      ...(generatedTitle && { generatedTitle, titleOrigin: "source" }),
      contentVersion,
      updatedAt: nowIso(),
    });
    insertMeetingChunks(store, { sourceId, contentVersion }, snapshot, written);
    const context = reportContext(snapshot);
    // Must follow the update and the inserts: the run takes its content version from the stored
    // record, which has to be the new one already.
    const { runId } = enqueueRunNow(store, { sourceId, kind: "full", context }, waitReason);
    const materials = asMaterials(snapshot);
    store.plovik.put({ ...state, ...materials, activeRevision, pendingRevision: null, runId });

    const title = source.userTitle ?? snapshot.title ?? DEFAULT_MEETING_TITLE;
    return { contentVersion, entry: { sourceId, runId, title, content: written.text, context } };
  });
  // Started after the transaction, when text, chunks and run are all written. A waiting run gets
  // no job, as no model could read it yet.
  if (!waitReason) startJob(store, userId, [entry], 0, 0);
  const runStatus = waitReason ? "waiting" : "queued";
  return { sourceId, activeRevision, contentVersion, runId: entry.runId, runStatus };
}

/** The revision stays stored: delivered again, it is a duplicate and asks no more. */
export function rejectPlovikPending(
  store: SqliteStoreImpl,
  decision: Decision,
): PlovikPendingRejected {
  return store.transaction(() => {
    const { state } = pendingState(store, decision);
    const { sourceId, activeRevision } = state;
    const revisions = store.plovik.revisions(sourceId);
    // Looks for the newest revision with the same transcript as the active one. If r1 (sequence 5)
    // is active, r2 (7) has its transcript and r3 (9) differs, r2 is chosen.
    let latest = revisions.find(({ revision }) => revision === activeRevision)!;
    for (const other of revisions) {
      // BigInt compares by value: as text, "10" would come before "9", and a plain number loses
      // exactness above 2^53.
      const isLater = BigInt(other.receipt.sequence) > BigInt(latest.receipt.sequence);
      if (isLater && other.transcriptHash === latest.transcriptHash) latest = other;
    }
    // Only the materials come from the revision found; activeRevision stays, and neither text nor
    // run changes.
    store.plovik.put({ ...state, ...asMaterials(latest.snapshot), pendingRevision: null });
    return { sourceId, activeRevision, pendingRevision: null };
  });
}
