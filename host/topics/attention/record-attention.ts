import { readInBulk } from "#access";
import { ATTENTION_PREFIX } from "#managing";
import { withMemoryTx } from "#memory";
import { sha256, type SqliteStoreImpl } from "#store";
import { participantOf } from "../participant.ts";
import { gateContext } from "../read-context.ts";

/** One occasion on which the user was occupied with some entities. */
export type AttentionEvent = {
  /** A second event with the same key is ignored. */
  eventKey: string;
  /** A record names the entities, or an agent's answer has used them. */
  kind: "mention" | "research";
  occurredAt: string;
  nodeIds: string[];
  sourceId?: string;
  chunkId?: string;
  span?: { start: number; end: number };
  sessionId?: string;
  runId?: string;
};

/** Records an event for those of its nodes that are readable entities. */
export function recordAttention(
  store: SqliteStoreImpl,
  event: AttentionEvent,
): { recorded: boolean } {
  check(store, event);
  const context = gateContext(store);
  const nodeIds = readInBulk(context, "node", [...new Set(event.nodeIds)].toSorted())
    .filter((node) => node.assetClass === "entity" && participantOf(context, node) !== null)
    .map(({ nodeId }) => nodeId)
    .toArray();
  if (nodeIds.length === 0) return { recorded: false };

  const key = `${ATTENTION_PREFIX}${sha256(event.eventKey)}` as const;
  return withMemoryTx(store, "graph-growth:attention", (changes) => {
    if (store.settings.get(key) !== null) return { recorded: false };
    const occurredAt = new Date(event.occurredAt).toISOString();
    store.settings.set(key, { ...event, nodeIds, occurredAt });
    changes.add({ nodeIds });
    return { recorded: true };
  }).result;
}

function check(store: SqliteStoreImpl, event: AttentionEvent): void {
  const { eventKey, kind, occurredAt, sourceId, sessionId, runId } = event;
  const isKey = eventKey.trim() !== "" && eventKey.length <= 500;
  if (!isKey || !["mention", "research"].includes(kind) || Number.isNaN(Date.parse(occurredAt))) {
    throw new Error("无效的注意力事件");
  }
  if (kind === "mention" && !(sourceId && store.sources.get(sourceId))) {
    throw new Error("提及事件需要有效来源");
  }
  if (kind === "research" && !(sessionId && runId)) {
    throw new Error("研究事件需要对应会话与产出轮次");
  }
}
