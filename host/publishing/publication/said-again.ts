import type { ContributionRecord, MemoryRef } from "#store";
import { eventKeyOf } from "./event-key.ts";
import { RunStatements } from "./statements.ts";

type Said = Pick<ContributionRecord, "memoryKind" | "assertion">;

/** Finds the memory in which these contributions say what one of another reading of the same record says. */
export function memoriesOf(
  contributions: readonly ContributionRecord[],
): (said: Said) => MemoryRef | null {
  const statements = new RunStatements();
  const events = new Map<string, MemoryRef>();
  for (const contribution of contributions) {
    const { memoryKind, memoryId } = contribution;
    if (memoryKind === "node") statements.add(contribution);
    if (memoryKind === "event") events.set(keyOf(contribution), { memoryKind, memoryId });
  }
  return (said) => {
    if (said.memoryKind === "event") return events.get(keyOf(said)) ?? null;
    const memoryId = statements.findNode(said.assertion, null);
    return memoryId ? { memoryKind: "node", memoryId } : null;
  };
}

/** Each reading of a record may have a node of its own for the one whose event it is. */
function keyOf({ assertion }: Said): string {
  return eventKeyOf({ ...assertion, subjectId: null });
}
