import { messages } from "#language";
import { correctedContributions, reproject, type ChangeAccumulator } from "#memory";
import {
  newId,
  nowIso,
  type Assertion,
  type ContributionRecord,
  type SqliteStoreImpl,
} from "#store";
import type { AssetClass, MemoryEventType } from "#vocabulary";
import { ManagementRefusal } from "../management.ts";
import { findMemory, writeTitle, type Memory } from "../memory.ts";
import { managingMessages } from "../texts.ts";
import type { ReclassificationAudit, Target } from "./reclassification.ts";

/**
 * Copies all contributions of a memory, with their evidence, to its new memory in the other family (node or
 * event). The first memory keeps its own as history. Each copy says only what its original said, so that
 * words go with the record that they came from.
 */
export function moveAssertions(
  store: SqliteStoreImpl,
  memory: Memory,
  target: Target,
  audit: ReclassificationAudit,
  changes: ChangeAccumulator,
): void {
  const { kind: memoryKind, id: memoryId } = target;
  const all = correctedContributions(store.contributions.listByMemory(memory.kind, memory.id));
  if (!all.some(isValid)) throw new ManagementRefusal(messages(managingMessages).reclassifyEmpty);
  // What a cancelled reading has said counts no more, but the memory goes with its record.
  const said = all.filter((each) => isValid(each) || each.sourceId !== null);
  const evidence = store.evidence.listByMemory(memory.kind, memory.id);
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
    const assertion = restated(contribution.assertion, memory, target);
    const attributes = { ...assertion.attributes, reclassification: audit, seq };
    store.contributions.insert({
      ...contribution,
      contribId,
      memoryKind,
      memoryId,
      runId: null,
      windowIdx: null,
      origin: "user",
      status: isValid(contribution) ? "active" : contribution.status,
      assertion: { ...assertion, evidenceIds, attributes },
      createdAt: now,
      updatedAt: now,
    });
    store.evidence.insertMany(copies);
    changes.add({ evidenceIds });
  }
  reproject(store, memoryKind, memoryId, "user:reclassify", changes);
  const moved = findMemory(store, memoryKind, memoryId)!;
  if (!moved.title) writeTitle(store, moved, memory.title);
}

function isValid({ status }: ContributionRecord): boolean {
  return status === "active" || status === "provisional";
}

/** What nodes and events each call the same fields. */
const FIELDS: Record<Target["kind"], Record<string, string>> = {
  node: { title: "name", body: "description" },
  event: { name: "title", description: "body" },
};

/** The assertion in the terms of the other family. What gives the memory its title goes on doing so. */
function restated(assertion: Assertion, memory: Memory, target: Target): Assertion {
  const { name, description, title = name, body = description, ...others } = assertion;
  const { assetClass: _class, kind: _kind, fields = [], ...rest } = others;
  const set = title === memory.title ? ["title", ...fields] : fields;
  const kept = set.map((field) => FIELDS[target.kind][field] ?? field);
  if (target.kind === "node") {
    return {
      ...rest,
      name: title,
      description: body,
      assetClass: target.targetClass as AssetClass,
      kind: target.targetKind,
      sourceEventIds: [...new Set([...(assertion.sourceEventIds ?? []), memory.id])],
      fields: [...new Set([...kept, "assetClass", "kind"])],
    };
  }
  return {
    ...rest,
    title,
    body,
    eventType: target.targetKind as MemoryEventType,
    subjectKind: target.subjectKind,
    subjectId: target.subjectId,
    fields: [...new Set([...kept, "eventType", "subjectKind", "subjectId"])],
  };
}
