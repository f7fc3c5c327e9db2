import {
  BEHAVIOR_RULES_VERSION,
  isBehaviorContribution,
  reproject,
  type ChangeAccumulator,
} from "#memory";
import {
  newId,
  nowIso,
  type Assertion,
  type ContributionRecord,
  type EvidenceRecord,
  type MemoryRef,
  type NodeRecord,
  type SqliteStoreImpl,
} from "#store";
import { patchAccess } from "../memory.ts";
import type { SignalPolicy } from "./policy.ts";
import type { SignalRecord } from "./record-signal.ts";

/** From what, and by which rules, an opinion of the user's was inferred. Readers check that it is whole. */
export type BehaviorAudit = {
  rulesVersion: typeof BEHAVIOR_RULES_VERSION;
  operationId: string;
  calibrated: false;
  policy: SignalPolicy;
  createdAt: string;
  inputRefs: { nodeIds: string[]; evidenceIds: string[]; signalIds: string[] };
  signals: Pick<SignalRecord, "runId" | "sessionId" | "messageId" | "userQuote" | "kind" | "at">[];
};

type BehaviorInputs = Pick<BehaviorAudit["inputRefs"], "nodeIds" | "evidenceIds">;

export type CognitionInference = {
  /** Somebody else's view that has become the user's. */
  sourceNode: NodeRecord;
  description: string;
  audit: BehaviorAudit;
  at: string;
};

/** Writes an inferred opinion of the user's beside the view it was adopted from; returns its node. */
export function publishCognitionInference(
  store: SqliteStoreImpl,
  { sourceNode, description, audit, at }: CognitionInference,
  changes: ChangeAccumulator,
): string {
  const nodeId = newId("node");
  const { kind, name, scope, aboutEntityIds, sourceEventIds, callPolicy, visibility } = sourceNode;
  const inferred: Partial<Assertion> = {
    evidenceLevel: "inferred",
    attributionBasis: "behavior_inferred",
    scope,
    attributes: { behavior: audit },
  };
  const opinion: Partial<Assertion> = {
    ...inferred,
    assetClass: "cognition",
    kind,
    name,
    description,
    assertedBy: "user",
    stance: "endorsed",
    aboutEntityIds,
    sourceEventIds,
    // The opinion repeats the view's words, so it is withheld from the same readers.
    sensitiveCategories: sourceNode.sensitiveCategories,
    validFrom: at,
    validTo: null,
  };
  conclude(store, { memoryKind: "node", memoryId: nodeId }, opinion, at, changes);

  const ends = {
    fromNodeId: nodeId,
    toNodeId: sourceNode.nodeId,
    relation: "adopted_from",
    scope,
  } as const;
  const edge: MemoryRef = { memoryKind: "edge", memoryId: store.graph.edgeIdFor(ends) };
  conclude(store, edge, { ...inferred, ...ends }, at, changes);
  patchAccess(store, "node", nodeId, { callPolicy, visibility });
  return nodeId;
}

/** Adds what the system concludes, with the inference as its evidence. */
function conclude(
  store: SqliteStoreImpl,
  memory: MemoryRef,
  says: Partial<Assertion>,
  at: string,
  changes: ChangeAccumulator,
): void {
  const contribId = newId("contrib");
  const evidence: EvidenceRecord = {
    ...memory,
    evidenceId: newId("ev"),
    kind: "inference",
    contribId,
    memoryRevision: 0,
    sourceId: null,
    contentVersion: null,
    chunkId: null,
    span: null,
    quote: null,
    matchStatus: "matched",
    speakerRole: "unknown",
    snapshotId: null,
    status: "active",
    createdAt: at,
  };
  const contribution: ContributionRecord = {
    ...memory,
    contribId,
    runId: null,
    windowIdx: null,
    sourceId: null,
    contentVersion: null,
    coverage: { anchors: [] },
    origin: "system",
    assertion: { ...says, evidenceIds: [evidence.evidenceId] },
    status: "active",
    createdAt: at,
    updatedAt: at,
  };
  if (!isBehaviorContribution(contribution)) throw new Error("行为推断缺少完整审计");
  store.contributions.insert(contribution);
  store.evidence.insertMany([evidence]);
  changes.add({ evidenceIds: [evidence.evidenceId] });
  reproject(store, memory.memoryKind, memory.memoryId, "cognition:behavior-inferred", changes);
}

/** What an inference about the user was drawn from; nothing for any other contribution. */
export function behaviorInputs({ assertion }: ContributionRecord): BehaviorInputs {
  const behavior = assertion.attributes?.behavior as Partial<BehaviorAudit> | undefined;
  const { nodeIds = [], evidenceIds = [] } = behavior?.inputRefs ?? {};
  return { nodeIds, evidenceIds };
}

/** Takes back what was inferred about the user from behaviour, with the links that came with it. */
export function retractInferences(
  store: SqliteStoreImpl,
  nodeId: string,
  inferences: readonly ContributionRecord[],
  reason: string,
  changes: ChangeAccumulator,
): void {
  retire(store, inferences, changes);
  for (const { edgeId } of store.graph.listEdges(nodeId)) {
    const links = store.contributions.listConclusions("edge", edgeId, ["active"]);
    const inferred = links.filter(isBehaviorContribution);
    if (inferred.length === 0) continue;
    retire(store, inferred, changes);
    store.graph.retireEdge(edgeId, "expired");
    changes.add({ edgeIds: [edgeId] });
  }
  reproject(store, "node", nodeId, reason, changes);
}

function retire(
  store: SqliteStoreImpl,
  contributions: readonly ContributionRecord[],
  changes: ChangeAccumulator,
): void {
  const contribIds = contributions.map(({ contribId }) => contribId);
  store.contributions.setStatus(contribIds, "retired", nowIso());
  changes.add({ evidenceIds: store.evidence.moveStatus(contribIds, "active", "retired") });
}
