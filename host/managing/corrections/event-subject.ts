import { messages } from "#language";
import { reproject, withMemoryTx, type MemoryTxResult } from "#memory";
import type { SqliteStoreImpl } from "#store";
import type { SubjectKind } from "#vocabulary";
import { managementContext, ManagementRefusal, type ManagementInput } from "../management.ts";
import { isEntity } from "../memory.ts";
import { NOT_APPLIED, type OperationResult } from "../operate-node.ts";
import { snapshot } from "../snapshot.ts";
import { managingMessages } from "../texts.ts";
import { insertUserContribution } from "../user-contribution.ts";

export type EventSubjectInput = ManagementInput & {
  eventId: string;
  subjectKind: SubjectKind;
  /** The entity, when the event is one's. */
  subjectId?: string | null | undefined;
  reason?: string | undefined;
};

/** Settles whose event it is. */
export function confirmEventSubject(
  store: SqliteStoreImpl,
  input: EventSubjectInput,
): MemoryTxResult<OperationResult> {
  const management = managementContext(input);
  const { eventId, subjectKind, reason = "" } = input;
  return withMemoryTx(store, `user:subject:${eventId}`, (changes) => {
    const event = store.memory.get(eventId);
    if (!event) return NOT_APPLIED;
    const subject = { subjectKind, subjectId: subjectIdOf(store, subjectKind, input.subjectId) };
    const fields = ["subjectKind", "subjectId"];
    const snapshotId = snapshot(store, {
      operation: "bind_identity",
      management,
      requestText: reason,
      targets: [eventId],
      fields,
      beforeState: { subjectKind: event.subjectKind, subjectId: event.subjectId },
      afterState: subject,
    });
    const assertion = { ...subject, attributes: { metadataOnly: true }, fields };
    const { contribId } = insertUserContribution(
      store,
      "event",
      eventId,
      assertion,
      snapshotId,
      changes,
    );
    reproject(store, "event", eventId, "user:subject", changes);
    return { applied: true, snapshotId, contribId };
  });
}

/** The entity whose event it is, or null for other events. Refuses an entity's event without a valid entity. */
export function subjectIdOf(
  store: SqliteStoreImpl,
  subjectKind: SubjectKind,
  subjectId: string | null | undefined,
): string | null {
  if (subjectKind !== "entity") return null;
  if (!subjectId || !isEntity(store, subjectId)) {
    throw new ManagementRefusal(messages(managingMessages).subjectNotEntity);
  }
  return subjectId;
}
