import { messages } from "#language";
import {
  locateQuote,
  reproject,
  resolveEvidenceLevel,
  withMemoryTx,
  type MemoryTxResult,
} from "#memory";
import { newId, nowIso, type EvidenceRecord, type SqliteStoreImpl } from "#store";
import { managementContext, ManagementRefusal, type ManagementInput } from "../management.ts";
import { NOT_APPLIED, type OperationResult } from "../operate-node.ts";
import { snapshot } from "../snapshot.ts";
import { managingMessages } from "../texts.ts";

export type EvidenceInput = ManagementInput & {
  evidenceId: string;
  /** The words as they stand in the same record. */
  quote: string;
  reason?: string | undefined;
};

/** Replaces a quote by another one from the same record; the old one stays as history. */
export function correctEvidence(
  store: SqliteStoreImpl,
  input: EvidenceInput,
): MemoryTxResult<OperationResult> {
  const management = managementContext(input);
  const { evidenceId, quote, reason = "" } = input;
  return withMemoryTx(store, `user:evidence:${evidenceId}`, (changes) => {
    const old = store.evidence.get(evidenceId);
    if (old?.kind !== "quote" || old.status !== "active" || !old.sourceId) return NOT_APPLIED;
    const { memoryKind, memoryId, contribId, sourceId } = old;
    const contribution = store.contributions.get(contribId);
    const counts = contribution?.status === "active" || contribution?.status === "provisional";
    if (!counts || !store.sources.get(sourceId)) return NOT_APPLIED;

    const parts = locate(store, old, quote);
    const snapshotId = snapshot(store, {
      operation: "correct",
      management,
      requestText: reason,
      targets: [memoryId, evidenceId],
      fields: ["evidence"],
      beforeState: { evidenceId, quote: old.quote, chunkId: old.chunkId, span: old.span },
      afterState: { quote, sourceId },
    });
    const now = nowIso();
    const replacements = parts.map((part): EvidenceRecord => ({
      ...old,
      ...part,
      evidenceId: newId("ev"),
      matchStatus: "matched",
      snapshotId,
      memoryRevision: store.changes.currentRevision() + 1,
      createdAt: now,
    }));
    store.evidence.setStatus([evidenceId], "retired");
    store.evidence.insertMany(replacements);

    const { assertion } = contribution;
    const evidence = store.evidence
      .listByContrib(contribId)
      .filter(({ status }) => status === "active");
    const claimed = assertion.claimedEvidenceLevel ?? assertion.evidenceLevel ?? "inferred";
    const statuses = evidence.map(({ matchStatus }) => matchStatus);
    const corrected = {
      ...assertion,
      evidenceIds: evidence.map((each) => each.evidenceId),
      evidenceLevel: resolveEvidenceLevel(claimed, statuses),
    };
    store.contributions.updateAssertion(contribId, corrected, now);
    changes.add({
      evidenceIds: [evidenceId, ...replacements.map((each) => each.evidenceId)],
      sourceIds: [sourceId],
      chunkIds: parts.map(({ chunkId }) => chunkId),
    });
    reproject(store, memoryKind, memoryId, "user:evidence", changes);
    return { applied: true, snapshotId, contribId };
  });
}

/** Where the quote stands in the version of the record that the old one was taken from, and who speaks there. */
function locate(
  store: SqliteStoreImpl,
  { sourceId, contentVersion }: EvidenceRecord,
  quote: string,
) {
  if (!quote.trim()) throw new ManagementRefusal(messages(managingMessages).quoteMissing);
  const page = contentVersion === null ? {} : { contentVersion };
  const chunks = store.chunks.listBySource(sourceId!, page);
  const { status, parts } = locateQuote(chunks, quote, { exactOnly: true });
  if (status !== "matched") {
    throw new ManagementRefusal(messages(managingMessages).quoteNotLocated);
  }
  const spokenBy = new Map(chunks.map(({ chunkId, speakerRole }) => [chunkId, speakerRole]));
  return parts.map((part) => ({ ...part, speakerRole: spokenBy.get(part.chunkId)! }));
}
