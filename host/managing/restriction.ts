import type { SqliteStoreImpl } from "#store";
import type { CallPolicy } from "#vocabulary";

/** The policy that a user's choice gives a memory: what was forgotten comes back as sensitive as it was. */
export function chosenPolicy(
  store: SqliteStoreImpl,
  memoryId: string,
  present: CallPolicy,
  wanted: CallPolicy = "restricted",
): CallPolicy {
  const isRestored = present === "restricted" && wanted === "normal";
  return (isRestored && store.privacy.policyBeforeForgetting(memoryId)) || wanted;
}
