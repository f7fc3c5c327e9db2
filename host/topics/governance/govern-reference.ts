import { managementContext, ManagementRefusal, type ManagementInput } from "#managing";
import {
  callPolicyForText,
  referenceDecisionFor,
  referenceDecisionKey,
  tighterPolicy,
  withMemoryTx,
  type EdgeEnds,
  type MemoryTxResult,
  type ReferenceDecision,
} from "#memory";
import { newId, type EdgeRecord, type OperationSnapshot, type SqliteStoreImpl } from "#store";
import { isContent, isOneOf, type CallPolicy } from "#vocabulary";
import { decisionSnapshot, insertConfirmedContribution } from "../growth-write.ts";
import { CITING, isDiscovered, linkPhaseOf } from "../hierarchy/citation.ts";

const OPERATIONS = ["remove", "flip", "restore"] as const;

export type ReferenceOperation = ManagementInput & {
  edgeId: string;
  operation: (typeof OPERATIONS)[number];
  reason?: string | undefined;
};

/** Whether the user can decide on an edge: one statement supports or contradicts another, and nobody inferred it. */
export function supported(store: SqliteStoreImpl, edge: EdgeRecord): boolean {
  return (
    isOneOf(CITING, edge.relation) &&
    [edge.fromNodeId, edge.toNodeId].every((nodeId) => isContent(store.graph.getNode(nodeId))) &&
    !store.contributions
      .listByMemory("edge", edge.edgeId, ["active", "provisional"])
      .some((contribution) => isDiscovered(contribution) || linkPhaseOf(contribution) === "link")
  );
}

/**
 * Removes a reference, turns it into its opposite, or restores it; the decision outlives a new reading of the
 * record. The result names the edge that now carries the relation. A refusal's message is its code.
 */
export function governReferenceEdge(
  store: SqliteStoreImpl,
  input: ReferenceOperation,
): MemoryTxResult<{ edgeId: string }> {
  const { edgeId, operation, reason } = input;
  const management = managementContext(input);
  return withMemoryTx(store, `user:reference:${operation}`, (changes) => {
    const edge = governable(store, input);
    const { fromNodeId, toNodeId, scope, relation, status } = edge;
    const ends = { fromNodeId, toNodeId, scope, relation };
    const opposite = relation === "supports" ? "contradicts" : "supports";
    const wanted = operation === "flip" ? ({ ...ends, relation: opposite } as const) : ends;
    const targetId = operation === "flip" ? store.graph.edgeIdFor(wanted) : edgeId;
    const target = store.graph.getEdge(targetId);
    if (target && !supported(store, target)) throw new ManagementRefusal("reference_unsupported");

    const nodes = store.graph.getNodes([fromNodeId, toNodeId]).values();
    const callPolicy = [edge, decisionOn(store, edgeId, ends), target, ...nodes].reduce<CallPolicy>(
      (policy, of) => tighterPolicy(of?.callPolicy, policy),
      callPolicyForText(reason ?? ""),
    );
    const snapshot = decisionSnapshot(management, {
      requestText: reason,
      targets: [...new Set([edgeId, targetId])],
      fields: ["reference"],
      beforeState: { edgeId, fromNodeId, toNodeId, relation, status, callPolicy: edge.callPolicy },
      afterState: { edgeId: targetId, operation, relation: wanted.relation, callPolicy },
    });

    function decide(id: string, on: EdgeEnds, removed: boolean, record: OperationSnapshot): void {
      const referenceDecision: ReferenceDecision = {
        removed,
        callPolicy: tighterPolicy(decisionOn(store, id, on)?.callPolicy, callPolicy),
        revision: store.changes.currentRevision() + 1,
        snapshotId: record.snapshotId,
        operation,
      };
      store.settings.set(referenceDecisionKey(on), referenceDecision);
      const seq = store.contributions.listByMemory("edge", id).length;
      const { validFrom, validTo, weight } = edge;
      const said = { ...on, validFrom, validTo, weight, description: reason ?? "", fields: [] };
      const assertion = { ...said, attributes: { referenceDecision, seq } };
      insertConfirmedContribution(store, "edge", id, assertion, record, changes);
    }
    decide(edgeId, ends, operation !== "restore", snapshot);
    if (operation === "flip") {
      decide(targetId, wanted, false, { ...snapshot, snapshotId: newId("snapshot") });
    }
    return { edgeId: targetId };
  });
}

/** The user's latest decision on a relation, which need not have an edge now. */
export function decisionOn(store: SqliteStoreImpl, edgeId: string, ends: EdgeEnds) {
  return referenceDecisionFor(store, ends, store.contributions.listByMemory("edge", edgeId));
}

function governable(store: SqliteStoreImpl, { edgeId, operation }: ReferenceOperation): EdgeRecord {
  const edge = store.graph.getEdge(edgeId);
  if (!edge) throw new ManagementRefusal("reference_not_found");
  if (!supported(store, edge) || !isOneOf(OPERATIONS, operation)) {
    throw new ManagementRefusal("reference_unsupported");
  }
  if (operation === "restore") {
    if (!decisionOn(store, edgeId, edge)?.removed)
      throw new ManagementRefusal("reference_not_removed");
  } else if (edge.status !== "active") throw new ManagementRefusal("reference_inactive");
  return edge;
}
