import { hitContext, type HitContext } from "#access";
import type { SqliteStoreImpl } from "#store";

/** The graph's own eyes: it works only with what anybody may be reminded of at any time. */
export function gateContext(store: SqliteStoreImpl, now?: string): HitContext {
  return hitContext({ store, sessionId: null, allowSoftOnly: false, now }, "background", true);
}
