import type { RecallEnvironment } from "#recall";
import type { MemoryToolContext } from "../context.ts";

/**
 * As whom the caller of a tool reads the memory. For sensitive memories the user must have allowed the
 * session to see them.
 */
export function readerOf({ store, session, external }: MemoryToolContext): RecallEnvironment {
  return {
    store,
    sessionId: session?.sessionId ?? null,
    external: external !== undefined,
    allowSoftOnly: !external && (session?.allowSoftOnly() ?? false),
  };
}
