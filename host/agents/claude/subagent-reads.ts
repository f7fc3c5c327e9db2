import type { MemoryRefs } from "#harness";
import { memoryRefsOf } from "#sessions";

/**
 * What sub-agents have read of the memory. Their calls are not logged, so the call that started one
 * answers for them: its report may repeat a memory that is corrected or deleted later.
 */
export class SubagentReads {
  /** By the id of the call that started the sub-agent. */
  readonly #reads = new Map<string, MemoryRefs[]>();

  /** Notes the result of a sub-agent's own call, which may have started a further sub-agent. */
  add(parentId: string, call: { id: string; name: string }, output: unknown): void {
    const refs = memoryRefsOf(call.name, output) ?? this.take(call.id);
    if (refs) this.#reads.getOrInsert(parentId, []).push(refs);
  }

  /** All that was read under a call; null when nothing was. */
  take(callId: string): MemoryRefs | null {
    const reads = this.#reads.get(callId);
    if (!reads) return null;
    this.#reads.delete(callId);
    // One result that could not be read may have shown anything.
    const opaque = reads.find(({ refs, revision }) => refs.length === 0 && revision < 0);
    return (
      opaque ?? {
        libraryId: reads.findLast(({ libraryId }) => libraryId)?.libraryId ?? "",
        revision: Math.max(...reads.map(({ revision }) => revision)),
        refs: reads.flatMap(({ refs }) => refs),
      }
    );
  }
}
