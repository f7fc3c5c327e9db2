import type { HitContext } from "#access";
import type { DiscoveryItem } from "#api";
import { DEFAULT_SCOPE } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { isContent } from "#vocabulary";
import { decisionOn } from "../governance/govern-reference.ts";
import { CITING } from "../hierarchy/citation.ts";
import { participantOf, type Participant } from "../participant.ts";
import { digestOf, REJECTED, type DiscoveryInput, type NodePair } from "./records.ts";

/** How sure an agent must be at least. */
export const DEFAULT_DISCOVERY_CONFIDENCE = 0.7;

export function isFilled(text: string, most = Infinity): boolean {
  return text.trim() !== "" && text.length <= most;
}

/** Whether a proposal is complete and sure enough. */
export function valid(input: DiscoveryInput, threshold = DEFAULT_DISCOVERY_CONFIDENCE): boolean {
  const { fromNodeId, toNodeId, confidence, fromEvidenceIds, toEvidenceIds } = input;
  const isEvidence = (ids: string[]) =>
    ids.length >= 1 && ids.length <= 12 && ids.every((id) => isFilled(id));
  return (
    fromNodeId !== toNodeId &&
    confidence >= threshold &&
    confidence <= 1 &&
    isFilled(input.reason, 1200) &&
    isFilled(input.answerQuote, 1500) &&
    isEvidence(fromEvidenceIds) &&
    isEvidence(toEvidenceIds)
  );
}

/** Both nodes, if they are readable statements that may be seen together. */
export function participants(
  context: HitContext,
  { fromNodeId, toNodeId }: NodePair,
): [from: Participant, to: Participant] | null {
  const [from, to] = [fromNodeId, toNodeId].map((nodeId) => {
    const node = context.store.graph.getNode(nodeId);
    return node && isContent(node) ? participantOf(context, node) : null;
  });
  if (!from || !to || fromNodeId === toNodeId) return null;
  const isConfined = from.scope.noGeneralize === true || to.scope.noGeneralize === true;
  const isTogether =
    from.scope.project === to.scope.project && from.scope.domain === to.scope.domain;
  return isConfined && !isTogether ? null : [from, to];
}

/** The evidence behind what can be read of the nodes. All of it is active. */
export function evidenceOf(...nodes: Participant[]): Set<string> {
  return new Set(nodes.flatMap(({ claims }) => claims).flatMap(({ evidenceIds }) => evidenceIds));
}

/** Whether the user has said that one of the nodes does not support or contradict the other. */
function referenceRemoved(store: SqliteStoreImpl, pair: NodePair): boolean {
  const { fromNodeId: a, toNodeId: b } = pair;
  const directions = [
    { fromNodeId: a, toNodeId: b },
    { fromNodeId: b, toNodeId: a },
  ];
  return directions
    .flatMap((ends) => CITING.map((relation) => ({ ...ends, relation, scope: DEFAULT_SCOPE })))
    .some((ends) => decisionOn(store, store.graph.edgeIdFor(ends), ends)?.removed);
}

/** Whether the user has ever ruled out a link between the nodes. */
export function isRuledOut(store: SqliteStoreImpl, pair: NodePair): boolean {
  return (
    store.settings.get(`${REJECTED}${digestOf(pair)}`) !== null || referenceRemoved(store, pair)
  );
}

/** Whether everything that a discovery rests on can still be read. */
export function accessible(context: HitContext, record: DiscoveryItem): boolean {
  const nodes = participants(context, record);
  return (
    nodes !== null &&
    evidenceOf(...nodes).isSupersetOf(new Set(record.evidenceIds)) &&
    !referenceRemoved(context.store, record)
  );
}
