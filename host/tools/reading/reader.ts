import type { RecallEnvironment } from "#recall";
import type { MemoryToolContext } from "../context.ts";

/** As whom the caller of a tool reads the memory. Sensitive memories take the user's leave for the session. */
export function readerOf({ store, session, external }: MemoryToolContext): RecallEnvironment {
  return {
    store,
    sessionId: session?.sessionId ?? null,
    external: external !== undefined,
    allowSoftOnly: !external && (session?.allowSoftOnly() ?? false),
  };
}
