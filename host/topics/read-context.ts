import { hitContext, type HitContext } from "#access";
import type { SqliteStoreImpl } from "#store";

/** The access rights of the topics' own work: only memories that may come up unasked in any chat. */
export function gateContext(store: SqliteStoreImpl, now?: string): HitContext {
  return hitContext({ store, sessionId: null, allowSoftOnly: false, now }, "background", true);
}
