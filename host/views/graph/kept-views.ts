import type { GraphView } from "#api";
import { currentLocale } from "#language";
import type { SqliteStoreImpl } from "#store";
import { LaidView } from "./laid-view.ts";
import { readGraphView } from "./view.ts";

/** Which view a request wants, and when the host took it, in milliseconds since the epoch. */
export type ViewRequest = { view: GraphView; askedAt: number };

type Kept = { laid: LaidView; stamp: string; begunAt: number };

/** Some things change by time alone, such as the maturity of a topic and what has expired. */
const KEPT_MS = 60_000;

const keptOf = new WeakMap<SqliteStoreImpl, Map<string, Kept>>();

/**
 * The last view of its kind, if it holds everything that was written before the request; else a new one.
 * Call it before anything else is read for the request.
 */
export function keptView(store: SqliteStoreImpl, { view, askedAt }: ViewRequest): LaidView {
  const begunAt = Date.now();
  const views = keptOf.getOrInsert(store, new Map());
  const key = `${view} ${currentLocale()}`;
  const kept = views.get(key);
  // Requests that waited together share one build, however busily the library is written meanwhile.
  if (kept && askedAt < kept.begunAt && kept.begunAt <= begunAt) return kept.laid;
  const stamp = store.graph.stamp();
  if (kept?.stamp === stamp && Math.abs(begunAt - kept.begunAt) < KEPT_MS) return kept.laid;
  views.delete(key);
  const laid = new LaidView(readGraphView(store, view));
  views.set(key, { laid, stamp, begunAt });
  return laid;
}
