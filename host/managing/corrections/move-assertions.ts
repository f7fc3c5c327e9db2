import { messages } from "#language";
import { correctedContributions, reproject, type ChangeAccumulator } from "#memory";
import { newId, nowIso, type Assertion, type SqliteStoreImpl } from "#store";
import type { AssetClass, MemoryEventType } from "#vocabulary";
import { ManagementRefusal } from "../management.ts";
import type { Memory } from "../memory.ts";
import { managingMessages } from "../texts.ts";
import type { ReclassificationAudit, Target } from "./reclassification.ts";

/**
 * Copies all contributions of a memory, with their evidence, to its new memory in the other family (node or
 * event). The first memory keeps its own as history.
 */
export function moveAssertions(
  store: SqliteStoreImpl,
  memory: Memory,
  target: Target,
  audit: ReclassificationAudit,
  changes: ChangeAccumulator,
): void {
  const { kind: memoryKind, id: memoryId } = target;
  const valid = store.contributions.listByMemory(memory.kind, memory.id, ["active", "provisional"]);
  const said = correctedContributions(valid);
  if (said.length === 0) throw new ManagementRefusal(messages(managingMessages).reclassifyEmpty);
  const evidence = store.evidence.listByMemory(memory.kind, memory.id, ["active"]);
  const evidenceOf = Map.groupBy(evidence, ({ contribId }) => contribId);
  const now = nowIso();
  for (const [seq, contribution] of said.entries()) {
    const contribId = newId("contrib");
    const copies = (evidenceOf.get(contribution.contribId) ?? []).map((original) => ({
      ...original,
      evidenceId: newId("ev"),
      memoryKind,
      memoryId,
      contribId,
    }));
    const evidenceIds = copies.map(({ evidenceId }) => evidenceId);
    const assertion = restated(completed(contribution.assertion, memory), memory, target);
    const attributes = { ...assertion.attributes, reclassification: audit, seq };
    store.contributions.insert({
      ...contribution,
      contribId,
      memoryKind,
      memoryId,
      runId: null,
      windowIdx: null,
      origin: "user",
      status: "active",
      assertion: { ...assertion, evidenceIds, attributes },
      createdAt: now,
      updatedAt: now,
    });
    store.evidence.insertMany(copies);
    changes.add({ evidenceIds });
  }
  reproject(store, memoryKind, memoryId, "user:reclassify", changes);
}

/** The assertion with the holder and the scope that hold for the whole memory, where it names none. */
function completed(assertion: Assertion, { row }: Memory): Assertion {
  return {
    ...assertion,
    assertedBy: assertion.assertedBy ?? row.assertedBy,
    assertedName: assertion.assertedName ?? row.assertedName,
    attributionBasis: assertion.attributionBasis ?? row.attributionBasis,
    scope: assertion.scope ?? row.scope,
  };
}

/** The assertion in the terms of the other family. */
function restated(assertion: Assertion, memory: Memory, target: Target): Assertion {
  if (target.kind === "node") {
    return {
      ...assertion,
      assetClass: target.targetClass as AssetClass,
      kind: target.targetKind,
      name: memory.title,
      description: assertion.body ?? memory.body,
      sourceEventIds: [...new Set([...(assertion.sourceEventIds ?? []), memory.id])],
      fields: ["assetClass", "kind", "name"],
    };
  }
  const { assetClass: _class, kind: _kind, name: _name, description, ...rest } = assertion;
  return {
    ...rest,
    eventType: target.targetKind as MemoryEventType,
    title: memory.title,
    body: description ?? memory.body,
    subjectKind: target.subjectKind,
    subjectId: target.subjectId,
    timePrecision: assertion.timePrecision ?? "unknown",
    timeStatus: assertion.timeStatus ?? "unknown",
    fields: ["eventType", "title", "subjectKind", "subjectId"],
  };
}
