/*
 * Turns the library's notices into calls on the notification centre for one profile. Finished jobs
 * and texts saved directly are reduced to an `Outcome`, from which `tell` builds a result and, if
 * words are still open, a review; changes and clearing withdraw what was told of lost records.
 * `memory.store` is read at each notice and not kept, so the comparison is with the library in
 * place at that moment.
 */
import type { NotificationData } from "#api";
import type * as Memory from "#memory";
import type { SqliteStoreImpl } from "#store";
import type { NotificationCenter } from "./center.ts";
import type { NotificationInput } from "./store.ts";

/** The library's notices. They are handed in, because this room loads before the library's rooms do. */
type Notices = Pick<
  typeof Memory,
  "onProcessingFinished" | "onIngestRecorded" | "onMemoryChanged" | "onMemoryCleared"
>;

/** How a piece of processing has ended. */
interface Outcome {
  /** What the keys of its events begin with. */
  key: string;
  kind: "processing_done" | "processing_failed" | "processing_waiting";
  sourceIds: string[];
  data: NotificationData & { subject: string };
}

/** Tells of finished records and of their open questions, and forgets deleted ones. Returns what ends it. */
export function observeProcessing(
  center: NotificationCenter,
  profileId: string,
  memory: { readonly store: SqliteStoreImpl },
  notices: Notices,
): () => void {
  function tell({ key, kind, sourceIds, data }: Outcome): void {
    // One record is opened itself; several lead to the list of records, and to a review without a
    // `sourceId`.
    const only = sourceIds.length === 1 ? { sourceId: sourceIds[0]! } : null;
    const result: NotificationInput = {
      profileId,
      kind,
      eventKey: `${key}:result`,
      data: { ...data, sourceIds },
      target: only ? { type: "source", ...only } : { type: "records" },
    };
    const words = memory.store.dictionary.countPendingBySources(sourceIds);
    const count = words.values().reduce((sum, each) => sum + each, 0);
    const review: NotificationInput = {
      profileId,
      kind: "review_pending",
      eventKey: `${key}:review`,
      data: { subject: data.subject, sourceIds, count },
      target: { type: "review", ...only },
    };
    // One push means one transaction for both. The review comes second and so stands above the
    // result in the list.
    center.push(result, ...(count > 0 ? [review] : []));
  }

  const stops = [
    notices.onProcessingFinished(({ libraryId, jobId, total, failed, waiting, sources }) => {
      if (libraryId !== memory.store.libraryId || !sources[0]) return;
      // The first reason found speaks for the whole job, and is passed on only if something waits.
      const reason = sources.find(({ waitReason }) => waitReason)?.waitReason ?? "no_model";
      const ended = failed > 0 ? "processing_failed" : "processing_done";
      // Several records go unnamed: the first one may have neither the failure nor the questions.
      const subject = sources.length === 1 ? sources[0].title : "";
      // Waiting outranks failure: with one failed and one waiting, the kind is
      // `processing_waiting`. The job's id in the key keeps a repeated notice from telling twice.
      tell({
        key: `job:${profileId}:${jobId}`,
        kind: waiting > 0 ? "processing_waiting" : ended,
        sourceIds: sources.map(({ sourceId }) => sourceId),
        data: { subject, total, failed, ...(waiting > 0 && { reason }) },
      });
    }),

    notices.onIngestRecorded(({ sourceId, runId, title, status }) => {
      const { sources, runs } = memory.store;
      // This handler compares no library id; whether the store has the record decides if the
      // notice belongs here.
      if (!sources.get(sourceId)) return;
      const waitReason = runs.getRun(runId)?.params["waitReason"];
      const reason = typeof waitReason === "string" ? waitReason : "no_model";
      tell({
        key: `direct:${profileId}:${runId}`,
        kind: status === "done" ? "processing_done" : "processing_waiting",
        sourceIds: [sourceId],
        data: { subject: title, total: 1, reason },
      });
    }),

    notices.onMemoryChanged(({ libraryId, changed: { sourceIds } }) => {
      if (sourceIds.length === 0 || libraryId !== memory.store.libraryId) return;
      // Changed and deleted records arrive in one list, so the store is asked which still exist:
      // of `a` and `b` with only `a` found, `b` is withdrawn.
      const present = memory.store.sources.getMany(sourceIds);
      const deleted = sourceIds.filter((id) => !present.has(id));
      if (deleted.length > 0) center.removeTargets(profileId, "source", deleted);
    }),

    notices.onMemoryCleared((libraryId) => {
      if (libraryId === memory.store.libraryId) center.clearProfile(profileId, true);
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
