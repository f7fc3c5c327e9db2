import type { Assertion } from "./contributions.ts";

const SINGLE_REFERENCES = [
  "assertedEntityId",
  "subjectId",
  "projectId",
  "ownerId",
  "entityId",
  "anchorId",
] as const;

const REFERENCE_LISTS = ["aboutEntityIds", "participants"] as const;

/** The assertion with its references moved from a merged node to the kept one; null when it has none. */
export function repointAssertion(
  assertion: Assertion,
  droppedNodeId: string,
  keptNodeId: string,
  newContribIds: ReadonlyMap<string, string>,
): Assertion | null {
  const repointed: Assertion = { ...assertion };
  let changed = false;
  for (const key of SINGLE_REFERENCES) {
    if (assertion[key] !== droppedNodeId) continue;
    repointed[key] = keptNodeId;
    changed = true;
  }
  for (const key of REFERENCE_LISTS) {
    const ids = assertion[key];
    if (!ids?.includes(droppedNodeId)) continue;
    repointed[key] = [...new Set(ids.map((id) => (id === droppedNodeId ? keptNodeId : id)))];
    changed = true;
  }
  const correction = assertion.attributes?.attributionCorrection;
  if (typeof correction === "object" && correction !== null) {
    const { assertedEntityId, contribId } = correction as Record<string, unknown>;
    const newContribId = newContribIds.get(contribId as string);
    const moved = {
      ...correction,
      ...(assertedEntityId === droppedNodeId && { assertedEntityId: keptNodeId }),
      ...(newContribId && { contribId: newContribId }),
    };
    if (assertedEntityId === droppedNodeId || newContribId) {
      repointed.attributes = { ...assertion.attributes, attributionCorrection: moved };
      changed = true;
    }
  }
  return changed ? repointed : null;
}
