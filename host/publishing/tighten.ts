import { tighterPolicy } from "#memory";
import type { MemoryRef, SqliteStoreImpl } from "#store";
import type { CallPolicy } from "#vocabulary";

/** Restricts who may see a stored memory; a policy that is looser than its own changes nothing. */
export function tighten(
  { graph, memory }: SqliteStoreImpl,
  { memoryKind, memoryId }: MemoryRef,
  policy: CallPolicy,
): void {
  if (memoryKind === "node") {
    const callPolicy = tighterPolicy(graph.getNode(memoryId)?.callPolicy, policy);
    graph.patchNode(memoryId, { callPolicy });
  } else if (memoryKind === "event") {
    const callPolicy = tighterPolicy(memory.get(memoryId)?.callPolicy, policy);
    memory.patchEvent(memoryId, { callPolicy });
  } else {
    const edge = graph.getEdge(memoryId)!;
    graph.writeEdge({ ...edge, callPolicy: tighterPolicy(edge.callPolicy, policy) });
  }
}
