import type { BackupResult } from "#api";

/** What the two rows share: `run` does nothing while an action runs, and tells a failure by itself. */
export type Actions = { busy: boolean; run: (action: () => Promise<void>) => void };

export const SHORTEST_PASSWORD = 8;
export const LONGEST_PASSWORD = 1024;

/** The value of the host's answer; a refusal becomes a failure whose message is its code. */
export async function unwrap<Value>(answer: Promise<BackupResult<Value>>): Promise<Value> {
  const result = await answer;
  if (!result.ok) throw new Error(result.code);
  return result.value;
}
