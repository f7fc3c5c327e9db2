import type { SqliteStoreImpl } from "#store";
import { ManagementRefusal } from "../management.ts";
import { SIGNAL_POLICY_KEY } from "./settings.ts";

/** How long the user must have acted on a view until it counts as the user's own. */
export type SignalPolicy = {
  /** Separate runs of an agent in which the user did so. */
  minRuns: number;
  /** Days between the first and the last. */
  minSpanDays: number;
  calibrated: boolean;
  proposal: boolean;
};

/** Settings can ask for more than this, never for less. */
export const DEFAULT_COGNITION_SIGNAL_POLICY: SignalPolicy = {
  minRuns: 3,
  minSpanDays: 3,
  calibrated: false,
  proposal: true,
};

export function signalPolicy(
  store: SqliteStoreImpl,
  overrides: Partial<SignalPolicy>,
): SignalPolicy {
  const settings = store.settings.get(SIGNAL_POLICY_KEY) as Partial<SignalPolicy> | null;
  const policy = { ...DEFAULT_COGNITION_SIGNAL_POLICY, ...settings, ...overrides };
  const { minRuns, minSpanDays } = policy;
  const isStrict =
    Number.isInteger(minRuns) && minRuns >= 3 && Number.isFinite(minSpanDays) && minSpanDays >= 3;
  if (!isStrict) throw new ManagementRefusal("行为推断提案至少需要3个独立run和3天跨度");
  return policy;
}
