import type { NodeRecord } from "#store";

/** Whether a reader may learn of a node at all, if only its name. */
export function isNameable(
  { callPolicy, visibility }: Pick<NodeRecord, "callPolicy" | "visibility">,
  { allowSoftOnly }: { allowSoftOnly: boolean },
): boolean {
  if (visibility === "hidden" || callPolicy === "restricted") return false;
  return callPolicy === "normal" || allowSoftOnly;
}
