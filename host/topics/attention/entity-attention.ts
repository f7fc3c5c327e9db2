import { readInBulk, restrictedChunksAmong, sharesWithheldWords, visibleClaims } from "#access";
import type { EntityAttention } from "#api";
import { ATTENTION_PREFIX } from "#managing";
import { nowIso, type SqliteStoreImpl } from "#store";
import { entriesUnder } from "../discovery/records.ts";
import { gateContext } from "../read-context.ts";
import { familyOf } from "./family.ts";
import { mentionsIn, searchedNames, type NamedEntity } from "./mentions.ts";
import type { AttentionEvent } from "./record-attention.ts";

export type AttentionOptions = {
  now?: string;
  /** Only these; else the 20,000 entities that changed last. */
  entityIds?: readonly string[];
  /** Finds the mentions in one record, for a caller that keeps them between two reads. */
  scan?: typeof mentionsIn;
};

/** What is counted for one entity: the time of each mention by its identity, and the records that name it. */
type Tally = { times: Map<string, number>; scannedSources: Set<string> };

/**
 * How often and when last each readable entity was mentioned, in records and in answers. It reads the whole
 * text of the entities' records, so it belongs into a reading thread.
 */
export function entityAttention(
  store: SqliteStoreImpl,
  { now = nowIso(), entityIds, scan = mentionsIn }: AttentionOptions = {},
): Map<string, EntityAttention> {
  const latest = Date.parse(now);
  if (Number.isNaN(latest)) throw new Error("无效的注意力时间");
  const context = gateContext(store, now);
  const tallies = new Map<string, Tally>();
  const count = (nodeId: string, identity: string, at: string) => {
    const time = Date.parse(at);
    if (time <= latest) tallies.get(nodeId)?.times.getOrInsert(identity, time);
  };

  const namedIn = new Map<string, NamedEntity[]>();
  const ids = entityIds ?? store.graph.listNodeIds({ assetClass: "entity", limit: 20_000 });
  for (const node of readInBulk(context, "node", ids, false)) {
    const { nodeId, assetClass, name, aliases } = node;
    const claims = assetClass === "entity" ? visibleClaims(context, node) : [];
    if (claims.length === 0) continue;
    tallies.set(nodeId, { times: new Map(), scannedSources: new Set() });
    const named = { nodeId, names: searchedNames(name, aliases) };
    for (const sourceId of new Set(claims.flatMap((claim) => claim.sourceId ?? []))) {
      namedIn.getOrInsertComputed(sourceId, () => []).push(named);
    }
  }

  for (const [sourceId, entities] of namedIn) {
    const source = store.sources.get(sourceId);
    if (!source) continue;
    const mentions = scan(store, sourceId, entities);
    const chunkIds = mentions.map(({ chunkId }) => chunkId);
    const restricted = restrictedChunksAmong(context, chunkIds);
    for (const { nodeId, chunkId, ...span } of mentions) {
      // One thing was forgotten; what else its message tells still counts.
      const place = { chunkId, span: [span.start, span.end] as [number, number] };
      if (restricted.has(chunkId) && sharesWithheldWords(context, place)) continue;
      count(nodeId, locatedIdentity(sourceId, chunkId, span), source.capturedAt);
      tallies.get(nodeId)?.scannedSources.add(sourceId);
    }
  }

  for (const [, event] of entriesUnder<AttentionEvent>(store, ATTENTION_PREFIX)) {
    if (!Array.isArray(event.nodeIds) || (event.sourceId && !store.sources.get(event.sourceId)))
      continue;
    for (const nodeId of event.nodeIds) {
      const tally = tallies.get(nodeId);
      const identity = tally && identityOf(event, tally);
      if (identity) count(nodeId, identity, event.occurredAt);
    }
  }
  return new Map(
    tallies.entries().map(([id, tally]) => [id, { ...summarize(tally), ...familyOf(store, id) }]),
  );
}

function locatedIdentity(sourceId: string, chunkId: string, span: { start: number; end: number }) {
  return `mention:${sourceId}:${chunkId}:${span.start}:${span.end}`;
}

/** Null for a mention that names only its record, where the record's text has shown the places already. */
function identityOf(event: AttentionEvent, { scannedSources }: Tally): string | null {
  const { kind, sourceId = "", chunkId, span, sessionId, runId } = event;
  if (kind === "research") return `research:${sessionId}:${runId}`;
  if (kind !== "mention") return null;
  if (chunkId && span) return locatedIdentity(sourceId, chunkId, span);
  return scannedSources.has(sourceId) ? null : `source:${sourceId}`;
}

function summarize({ times }: Tally) {
  const last = times.values().reduce((a, b) => Math.max(a, b), -Infinity);
  const lastAt = times.size > 0 ? new Date(last).toISOString() : null;
  const count = times.size;
  return { score: count, mentionCount: count, eventCount: count, lastAt, lastMentionAt: lastAt };
}
