import type { DiscoveryItem } from "#api";
import { DEFAULT_SCOPE } from "#memory";
import { sha256, type SettingKey, type SqliteStoreImpl } from "#store";
import { isObject } from "#text";
import { pairKeyOf } from "../reject-inference.ts";

// Each of these prefixes ends in the digest of a pair of nodes; a staged key has that of its run before it.
export const PREFIX = "graph-growth:discovery:";
export const REJECTED = "graph-growth:rejected:";
export const STAGED = "graph-growth:discovery-staged:";

export type NodePair = { fromNodeId: string; toNodeId: string };

/** What an agent proposes while it answers. */
export type DiscoveryInput = NodePair & {
  /** Ignored: a discovery only says that two memories are related. */
  relation?: string;
  reason: string;
  confidence: number;
  /** A passage that the answer will contain word for word. */
  answerQuote: string;
  fromEvidenceIds: string[];
  toEvidenceIds: string[];
  fromAnswerQuote?: string;
  toAnswerQuote?: string;
};

/** The same for both directions of a pair. */
export function digestOf({ fromNodeId, toNodeId }: NodePair): string {
  return sha256(pairKeyOf(fromNodeId, toNodeId));
}

/** The edge that a discovery makes between two nodes. */
export function linkBetween(store: SqliteStoreImpl, nodeIds: readonly string[]) {
  const [fromNodeId, toNodeId] = nodeIds.toSorted() as [string, string];
  const ends = { fromNodeId, toNodeId, relation: "related_to" } as const;
  return { ends, edgeId: store.graph.edgeIdFor({ ...ends, scope: DEFAULT_SCOPE }) };
}

export function storedDiscovery(store: SqliteStoreImpl, digest: string): DiscoveryItem | null {
  const record = store.settings.get(`${PREFIX}${digest}`);
  return isObject(record) ? (record as DiscoveryItem) : null;
}

/** The settings under a prefix that hold an object, by their keys; or only those in which an id stands. */
export function entriesUnder<Entry>(
  store: SqliteStoreImpl,
  prefix: SettingKey,
  namedId = "",
): [SettingKey, Entry][] {
  const entries = [...store.settings.withPrefix(prefix, namedId)];
  return entries.filter(([, value]) => isObject(value)) as [SettingKey, Entry][];
}

/** Deletes every discovery, proposal and rejection that names one of these nodes. */
export function forgetDiscoveriesOf(store: SqliteStoreImpl, nodeIds: ReadonlySet<string>): void {
  type Entry = Partial<NodePair> & { input?: NodePair; pairKey?: string };
  for (const prefix of [PREFIX, STAGED, REJECTED] as const) {
    for (const [key, entry] of entriesUnder<Entry>(store, prefix)) {
      const { fromNodeId = "", toNodeId = "" } = entry.input ?? entry;
      const named = entry.pairKey?.split("|") ?? [fromNodeId, toNodeId];
      if (!named.some((nodeId) => nodeIds.has(nodeId))) continue;
      store.settings.delete(key);
      // A removed link has no edge that would go with the node, but its reason is still kept.
      if (prefix === REJECTED) store.admin.deleteEdges([linkBetween(store, named).edgeId]);
    }
  }
}
