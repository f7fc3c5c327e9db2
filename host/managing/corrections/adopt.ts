import { messages } from "#language";
import { reproject, type ChangeAccumulator } from "#memory";
import type { Assertion, SqliteStoreImpl } from "#store";
import type { AttributionBasis } from "#vocabulary";
import { subjectMatterOf, type Memory } from "../memory.ts";
import { managingMessages } from "../texts.ts";
import { insertUserContribution } from "../user-contribution.ts";
import type { ReclassificationAudit, Target } from "./reclassification.ts";

type Adoption = {
  audit: ReclassificationAudit;
  basis: AttributionBasis;
  reason: string | undefined;
};

/** Adopts somebody else's view as the user's own: a memory beside the first one. */
export function adopt(
  store: SqliteStoreImpl,
  memory: Memory,
  target: Target,
  { audit, basis, reason }: Adoption,
  changes: ChangeAccumulator,
): void {
  const { title, row } = memory;
  const { scope, sensitiveCategories } = row;
  const attributes = { reclassification: audit };
  const view: Partial<Assertion> = {
    assetClass: "cognition",
    kind: target.targetKind,
    name: title,
    description: reason || messages(managingMessages).adopted(title),
    assertedBy: "user",
    assertedName: null,
    attributionBasis: basis,
    stance: "undecided",
    evidenceLevel: "direct",
    scope,
    sensitiveCategories,
    ...subjectMatterOf(memory),
    attributes,
    fields: ["assetClass", "kind"],
  };
  insertUserContribution(store, "node", target.id, view, audit.snapshotId, changes);
  reproject(store, "node", target.id, "user:reclassify-adoption", changes);
  if (memory.kind !== "node") return;

  const ends = {
    fromNodeId: target.id,
    toNodeId: memory.id,
    relation: "related_to",
    scope,
  } as const;
  const edgeId = store.graph.edgeIdFor(ends);
  const link: Partial<Assertion> = { ...ends, evidenceLevel: "direct", attributes };
  insertUserContribution(store, "edge", edgeId, link, audit.snapshotId, changes);
  reproject(store, "edge", edgeId, "user:reclassify-adoption", changes);
}
