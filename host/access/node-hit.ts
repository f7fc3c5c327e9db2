import type { NodeRecord } from "#store";
import type { HitAdmission } from "./admission.ts";
import { admitNode, type NodeReading } from "./admit-node.ts";
import type { HitContext } from "./context.ts";
import { admitDerivedNode } from "./derivations.ts";
import { topicPreferenceHit } from "./topic-preferences.ts";

/**
 * A node as this reader may see it. Without `checkDerivation` it doesn't matter whether the reader may
 * also see what the node was derived from; only the rules about derivations ask so.
 */
export function buildNodeHit(
  context: HitContext,
  node: NodeRecord,
  checkDerivation = true,
): HitAdmission<NodeReading> {
  if (!checkDerivation) return admitNode(context, node);
  return isTopicOfOpinions(context, node)
    ? topicPreferenceHit(context, node)
    : admitDerivedNode(context, node);
}

/** Whether a topic is shown only as the user's own opinions in it, since the reader asks for the user's views. */
export function isTopicOfOpinions({ purpose }: HitContext, { assetClass }: NodeRecord): boolean {
  return assetClass === "nav" && purpose === "user_view";
}
