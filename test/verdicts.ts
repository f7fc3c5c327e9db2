import type { StandInBackend } from "./stand-in-backend.ts";

/** The questions whose "true" criterion names a fault; in the others it says that the item is right. */
const ASKS_FOR_FAULT = /\.(unsupported|contradicted|duplicate|contradiction)$/;

/**
 * A verification service for `backend.verifier`. `riskOf` says how likely the item of a question is wrong:
 * `id` is "a2.evidence", say, and `instructions` name the item.
 */
export function verdicts(
  riskOf: (id: string, instructions: string) => number = () => 0,
): NonNullable<StandInBackend["verifier"]> {
  return ({ questions }) =>
    Object.fromEntries(
      Object.entries(questions).map(([id, { type, instructions }]) => {
        if (type !== "noul") return [id, { type: "score", score: 2, probabilities: { 2: 1 } }];
        const risk = riskOf(id, JSON.stringify(instructions));
        return [id, { type, noul: ASKS_FOR_FAULT.test(id) ? risk : 1 - risk }];
      }),
    );
}
