import type { MemoryEventRecord, SqliteStoreImpl } from "#store";
import { project } from "../projection/project.ts";
import type { Reprojection, WrittenRow } from "./reprojection.ts";
import { sharedColumns } from "./shared-columns.ts";

/** Null when the event is gone and nothing speaks for it any more. */
export function writeEventRow(
  store: SqliteStoreImpl,
  reprojection: Reprojection,
): WrittenRow | null {
  const eventId = reprojection.memoryId;
  const existing = store.memory.get(eventId);
  const projection = project({ ...reprojection, existing });
  if (!existing && projection.candidateReason === "run_failed") return null;

  const { fields, sourceIds } = projection;
  const row: MemoryEventRecord = {
    ...sharedColumns(reprojection, projection, existing),
    eventId,
    eventType: fields.eventType ?? existing?.eventType ?? "event",
    subjectKind: fields.subjectKind ?? "unknown",
    subjectId: fields.subjectId ?? null,
    title: fields.title ?? existing?.title ?? "",
    body: fields.body ?? fields.description ?? "",
    occurredAt: fields.occurredAt ?? null,
    capturedAt: existing?.capturedAt ?? reprojection.now,
    proposedAt: fields.proposedAt ?? null,
    validFrom: fields.validFrom ?? null,
    validTo: fields.validTo ?? null,
    timePrecision: fields.timePrecision ?? "unknown",
    timeStatus: fields.timeStatus ?? "unknown",
    dueAt: fields.dueAt ?? null,
    actionStatus: fields.actionStatus ?? null,
    participants: fields.participants ?? [],
    projectId: fields.projectId ?? null,
    ownerId: fields.ownerId ?? null,
    entityId: fields.entityId ?? null,
    fromState: fields.fromState ?? null,
    toState: fields.toState ?? null,
    sourceRefs: sourceIds.map((sourceId) => ({ refKind: "source", sourceId, chunkId: null })),
    supersedesId: existing?.supersedesId ?? fields.supersedesId ?? null,
  };
  store.memory.writeEvent(row, `${row.title} ${row.body}`);
  store.embeddings.removeFor("event", eventId);
  return { row, projection };
}
