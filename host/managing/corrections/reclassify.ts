import { messages } from "#language";
import { reproject, tighterPolicy, withMemoryTx, type MemoryTxResult } from "#memory";
import { newId, type SqliteStoreImpl } from "#store";
import {
  ExtractedMemoryEventType,
  isKindOfClass,
  isOneOf,
  type MemoryEventType,
  type SubjectKind,
} from "#vocabulary";
import {
  managementContext,
  ManagementRefusal,
  type ManagementContext,
  type ManagementInput,
} from "../management.ts";
import { findMemory, isEntity, patchAccess, writeStanding, type Memory } from "../memory.ts";
import { applyUserOperation } from "../operate-node.ts";
import { snapshot } from "../snapshot.ts";
import { managingMessages } from "../texts.ts";
import { insertUserContribution } from "../user-contribution.ts";
import { adopt } from "./adopt.ts";
import { subjectIdOf } from "./event-subject.ts";
import { moveAssertions } from "./move-assertions.ts";
import type { Target } from "./reclassification.ts";

export type ReclassifyInput = ManagementInput & {
  kind: "node" | "event";
  id: string;
  targetClass: Target["targetClass"];
  targetKind?: string | undefined;
  subjectKind?: SubjectKind | undefined;
  subjectId?: string | null | undefined;
  /** Somebody else's view becomes the user's own too, as a memory beside the first. */
  confirmSelf?: boolean | undefined;
  reason?: string | undefined;
};

/** The memory that holds the content after a reclassification. */
export type ReclassifiedRef = Pick<Memory, "kind" | "id">;

/** Changes what a memory is: its class and kind, or whether it belongs to the graph or the timeline. */
export function reclassifyMemory(
  store: SqliteStoreImpl,
  input: ReclassifyInput,
): MemoryTxResult<ReclassifiedRef> {
  const management = managementContext(input);
  const memory = findMemory(store, input.kind, input.id);
  if (!memory) throw new ManagementRefusal(messages(managingMessages).reclassifyMissing);
  const target = targetOf(store, memory, input);
  const isAdoption = target.targetClass === "cognition" && !isOwn(memory) && input.confirmSelf;
  if (memory.kind === "node" && target.kind === "node" && !isAdoption) {
    return reclassifyNode(store, memory.id, target, management, input.reason);
  }

  return withMemoryTx(store, `user:reclassify:${memory.kind}:${memory.id}`, (changes) => {
    const { kind } = target;
    const isNew = isAdoption || kind !== memory.kind;
    const id = isNew ? newId(kind) : memory.id;
    const become = { ...target, id };
    const snapshotId = snapshot(store, {
      operation: "reclassify",
      management,
      requestText: input.reason ?? "",
      targets: [memory.id, id],
      fields: ["assetClass", "kind", "subjectKind", "subjectId"],
      beforeState: { kind: memory.kind, id: memory.id },
      afterState: become,
    });
    const audit = { from: { kind: memory.kind, id: memory.id }, to: { kind, id }, snapshotId };
    if (isAdoption) {
      const { basis } = management;
      adopt(store, memory, become, { audit, basis, reason: input.reason }, changes);
    } else if (isNew) {
      moveAssertions(store, memory, become, audit, changes);
    } else {
      const { targetKind, subjectKind, subjectId } = target;
      const assertion = {
        eventType: targetKind as MemoryEventType,
        subjectKind,
        subjectId,
        attributes: { reclassification: audit, metadataOnly: true },
        fields: ["eventType", "subjectKind", "subjectId"],
      };
      insertUserContribution(store, "event", id, assertion, snapshotId, changes);
      reproject(store, "event", id, "user:reclassify", changes);
    }

    if (isNew) {
      const { row } = findMemory(store, kind, id)!;
      const { visibility } = memory.row;
      const callPolicy = tighterPolicy(row.callPolicy, memory.row.callPolicy);
      patchAccess(store, kind, id, { callPolicy, visibility });
      reproject(store, kind, id, "user:reclassify-policy", changes);
    }
    if (kind !== memory.kind) {
      writeStanding(store, memory, { lifecycleStatus: "superseded" });
      reproject(store, memory.kind, memory.id, "user:reclassified-history", changes);
    }
    return { kind, id };
  });
}

function reclassifyNode(
  store: SqliteStoreImpl,
  nodeId: string,
  { targetClass, targetKind }: Target,
  management: ManagementContext,
  reason = "",
): MemoryTxResult<ReclassifiedRef> {
  const assetClass = targetClass === "cognition" ? "cognition" : "knowledge";
  const patch = { assetClass, kind: targetKind } as const;
  const operation = "reclassify";
  const done = applyUserOperation(store, { ...management, nodeId, operation, patch, reason });
  return { ...done, result: { kind: "node", id: nodeId } };
}

/** Refuses a kind that the class doesn't have, and a subject that is no entity. */
function targetOf(store: SqliteStoreImpl, memory: Memory, input: ReclassifyInput): Target {
  const { targetClass } = input;
  const targetKind = input.targetKind ?? defaultKind(memory, targetClass);
  const fits =
    targetClass === "event"
      ? isOneOf(ExtractedMemoryEventType, targetKind)
      : isKindOfClass(targetClass, targetKind);
  if (!fits) throw new ManagementRefusal(messages(managingMessages).kindMismatch);

  const present = presentSubject(store, memory);
  const subjectKind = input.subjectKind ?? present.subjectKind;
  const given = input.subjectId ?? present.subjectId;
  const subjectId = targetClass === "event" ? subjectIdOf(store, subjectKind, given) : null;
  const kind = targetClass === "event" ? "event" : "node";
  return { kind, id: memory.id, targetClass, targetKind, subjectKind, subjectId };
}

/** The subject of an event; "unknown" when that entity was deleted with its records. */
function presentSubject(
  store: SqliteStoreImpl,
  { kind, row }: Memory,
): Pick<Target, "subjectKind" | "subjectId"> {
  const isKnown =
    kind === "event" && (row.subjectKind !== "entity" || isEntity(store, row.subjectId));
  return isKnown ? row : { subjectKind: "unknown", subjectId: null };
}

function defaultKind(memory: Memory, targetClass: ReclassifyInput["targetClass"]): string {
  if (targetClass === "event") return memory.kind === "event" ? memory.row.eventType : "event";
  if (memory.kind === "node" && isKindOfClass(targetClass, memory.row.kind)) return memory.row.kind;
  return targetClass === "cognition" ? "opinion" : "claim";
}

/** Whether the memory is the user's own word already. */
function isOwn({ row }: Memory): boolean {
  return row.assertedBy === "user" && row.attributionBasis !== "unknown";
}
