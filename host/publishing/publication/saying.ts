import type { Assertion } from "#store";

/** What a contribution says, before it has evidence. */
export type Saying = Omit<Assertion, "evidenceIds">;

export function blankToNull(text: string | undefined): string | null {
  return text?.trim() || null;
}

/** The known values and the added ones, each once. */
export function union<T>(known: readonly T[] = [], added: readonly T[] = []): T[] {
  return [...new Set([...known, ...added])];
}
