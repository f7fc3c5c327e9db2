import { AsyncLocalStorage } from "node:async_hooks";

/** The agent session, and its run, on whose behalf memories are written. */
export type WriteOrigin = { sessionId: string; runId?: string };

const current = new AsyncLocalStorage<WriteOrigin>();

/**
 * Runs `work` on behalf of a session: everything that it starts keeps the origin, also what goes on
 * after it has returned. With null the origin in effect stays.
 */
export function withWriteOrigin<T>(origin: WriteOrigin | null, work: () => T): T {
  return origin ? current.run(origin, work) : work();
}

export function currentWriteOrigin(): WriteOrigin | null {
  return current.getStore() ?? null;
}
