import { CallPolicy } from "#vocabulary";

/** A higher rank is a stricter policy. */
export const CALL_POLICY_RANK = Object.fromEntries(
  CallPolicy.map((policy, rank) => [policy, rank]),
) as Readonly<Record<CallPolicy, number>>;

/** The proposed policy if it is tighter, else the present one: a policy is never loosened. */
export function tighterPolicy(present: CallPolicy | undefined, proposed: CallPolicy): CallPolicy {
  const current = present ?? "normal";
  return CALL_POLICY_RANK[proposed] > CALL_POLICY_RANK[current] ? proposed : current;
}
