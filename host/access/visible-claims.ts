import type { ProjectedClaim } from "#memory";
import type { MemoryEventRecord, NodeRecord } from "#store";
import type { HitContext } from "./context.ts";
import { derivationRefusal } from "./derivations.ts";
import { isTopicOfOpinions } from "./node-hit.ts";
import { admitMemory } from "./read-memory.ts";
import { topicPreferenceHit } from "./topic-preferences.ts";
import { withheldOutside } from "./withheld-outside.ts";

type VisibleClaim = Pick<ProjectedClaim, "sourceId" | "assertedBy" | "attributionBasis">;

/**
 * The claims by which this reader may see a memory; none when it may not. The verdict is that of
 * `buildNodeHit` and `buildEventHit`, for those who read very many memories and none of their texts.
 */
export function visibleClaims(
  context: HitContext,
  row: NodeRecord | MemoryEventRecord,
): readonly VisibleClaim[] {
  if ("eventId" in row) {
    const memory = { memoryKind: "event", memoryId: row.eventId, row } as const;
    return withheldOutside(context, row) ? [] : claimsOf(admitMemory(context, memory));
  }
  if (isTopicOfOpinions(context, row)) {
    const admission = topicPreferenceHit(context, row);
    return admission.allowed ? admission.hit.claims : [];
  }
  const { nodeId, assetClass } = row;
  const memory = { memoryKind: "node", memoryId: nodeId, row, assetClass } as const;
  return derivationRefusal(context, row) ? [] : claimsOf(admitMemory(context, memory));
}

function claimsOf(admission: ReturnType<typeof admitMemory>): readonly VisibleClaim[] {
  return admission.allowed ? admission.claims : [];
}
