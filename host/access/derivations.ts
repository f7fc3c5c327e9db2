import { isBehaviorContribution } from "#memory";
import type { ContributionRecord, NodeRecord, SqliteStoreImpl } from "#store";
import { refused, type HitAdmission } from "./admission.ts";
import { admitNode, type NodeReading } from "./admit-node.ts";
import type { HitContext } from "./context.ts";
import { fetchedMemory } from "./read-in-bulk.ts";
import { readableAmong } from "./readable.ts";
import { withheldOutside } from "./withheld-outside.ts";

// What the system concluded from memories is only for readers that may see those memories.

/** A node as this reader may see it, if the reader may also see all that it was derived from. */
export function admitDerivedNode(context: HitContext, node: NodeRecord): HitAdmission<NodeReading> {
  const rule = derivationRefusal(context, node);
  return rule ? refused(rule) : admitNode(context, node);
}

/** The rule that withholds a node because of what it was derived from; null when none does. */
export function derivationRefusal(context: HitContext, node: NodeRecord): string | null {
  if (withheldOutside(context, node)) return "soft_only_off";
  if (node.assetClass === "nav" && !topicDerivationReadable(context.store, node, context)) {
    return "derivation_unreadable";
  }
  return behaviorRefusal(context, node);
}

/**
 * Whether the reader may see a node and, for a topic, everything that its automatic contributions were
 * derived from; `path` holds the topics on the way to it.
 */
export function topicDerivationReadable(
  store: SqliteStoreImpl,
  node: Pick<NodeRecord, "nodeId" | "assetClass">,
  context: HitContext,
  path: ReadonlySet<string> = new Set(),
): boolean {
  const { nodeId, assetClass } = node;
  if (path.has(nodeId) || readableAmong(context, "node", [nodeId]).length === 0) return false;
  if (assetClass !== "nav") return true;
  const derivations = store.contributions
    .listConclusions("node", nodeId, ["active", "provisional"])
    .flatMap(derivationsOf);
  const nodeIds = derivations.flatMap((inputs) => inputs.nodeIds);
  const eventIds = derivations.flatMap((inputs) => inputs.eventIds);
  const nodes = readableAmong(context, "node", nodeIds);
  const way = new Set([...path, nodeId]);
  return (
    derivations.every(hasInputs) &&
    nodes.length === nodeIds.length &&
    readableAmong(context, "event", eventIds).length === eventIds.length &&
    nodes.every((input) => topicDerivationReadable(store, input, context, way))
  );
}

type Inputs = { nodeIds: string[]; eventIds: string[] };

function hasInputs({ nodeIds, eventIds }: Inputs): boolean {
  return nodeIds.length + eventIds.length > 0;
}

/** What the topic graph made a contribution from; nothing for what it did not make. */
function derivationsOf({ assertion }: ContributionRecord): Inputs[] {
  const growth = assertion.attributes?.graphGrowth as { inputRefs?: Partial<Inputs> } | undefined;
  const link = assertion.attributes?.graphLink as
    | { phase?: string; inputRefs?: { nodeIds?: { nodeId: string }[] } }
    | undefined;
  const derivations: Inputs[] = [];
  if (growth) {
    const { nodeIds = [], eventIds = [] } = growth.inputRefs ?? {};
    derivations.push({ nodeIds, eventIds });
  }
  if (link?.phase === "catalog") {
    const nodeIds = (link.inputRefs?.nodeIds ?? []).map(({ nodeId }) => nodeId);
    derivations.push({ nodeIds, eventIds: [] });
  }
  return derivations;
}

/** The rule that withholds an opinion concluded from what the user did; null when none does. */
function behaviorRefusal(context: HitContext, node: NodeRecord): string | null {
  const { store } = context;
  const contributions =
    fetchedMemory(context, "node", node.nodeId)?.material.contributions ??
    store.contributions.listConclusions("node", node.nodeId, ["active"]);
  const inferences = contributions.filter(
    (c) => c.status === "active" && isBehaviorContribution(c),
  );
  for (const { assertion } of inferences) {
    const behavior = assertion.attributes!.behavior as {
      inputRefs: { nodeIds: string[]; evidenceIds: string[] };
    };
    const { nodeIds, evidenceIds } = behavior.inputRefs;
    if (nodeIds.includes(node.nodeId)) return "behavior_cycle";
    for (const nodeId of nodeIds) {
      const input = store.graph.getNode(nodeId);
      const admission = input && admitNode({ ...context, purpose: "background" }, input);
      if (!admission?.allowed) return "behavior_input_unreadable";
      const readable = new Set(admission.hit.evidence.map(({ evidenceId }) => evidenceId));
      if (!evidenceIds.every((id) => readable.has(id))) return "behavior_input_unreadable";
    }
  }
  return null;
}
