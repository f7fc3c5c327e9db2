import type { DiscoveryItem } from "#api";
import { managementContext, type ManagementInput } from "#managing";
import { withMemoryTx } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { decisionSnapshot } from "../growth-write.ts";
import { isDiscovered } from "../hierarchy/citation.ts";
import { gateContext } from "../read-context.ts";
import { pairKeyOf, reprojectOrDropEdge, retireContributions } from "../reject-inference.ts";
import { accessible } from "./gates.ts";
import { digestOf, entriesUnder, PREFIX, REJECTED, storedDiscovery } from "./records.ts";

/** The discoveries whose memories can be read, the newest first; at most 500. */
export function listDiscoveries(
  store: SqliteStoreImpl,
  options: { now?: string; status?: DiscoveryItem["status"]; limit?: number } = {},
): DiscoveryItem[] {
  const { now, status, limit = 100 } = options;
  const context = gateContext(store, now);
  return entriesUnder<DiscoveryItem>(store, PREFIX)
    .map(([, record]) => record)
    .filter((record) => !status || record.status === status)
    .toSorted((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt))
    .values()
    .filter((record) => accessible(context, record))
    .take(Math.min(500, Math.max(1, limit)))
    .toArray();
}

/** Takes a discovered link away for good: its pair is never linked again. Null when there is none of this id. */
export function removeDiscovery(
  store: SqliteStoreImpl,
  input: ManagementInput & { discoveryId: string; reason?: string | undefined },
): DiscoveryItem | null {
  const management = managementContext(input);
  const record = discoveryById(store, input.discoveryId);
  if (!record || record.status === "removed") return record;
  const { at } = management;
  const { proposalId, fromNodeId, toNodeId, edgeId } = record;
  const removed: DiscoveryItem = { ...record, status: "removed", decidedAt: at };
  const snapshot = decisionSnapshot(management, {
    requestText: input.reason,
    targets: edgeId ? [proposalId, edgeId] : [proposalId],
    fields: ["discovery"],
    beforeState: { status: record.status },
    afterState: { status: "removed" },
  });
  withMemoryTx(store, "graph-growth:discovery-removed", (changes) => {
    store.privacy.addOperationSnapshot(snapshot);
    const marker = {
      pairKey: pairKeyOf(fromNodeId, toNodeId),
      at,
      snapshotId: snapshot.snapshotId,
    };
    store.settings.set(`${REJECTED}${digestOf(record)}`, marker);
    if (edgeId) {
      const discovered = store.contributions.listByMemory("edge", edgeId).filter(isDiscovered);
      const contribIds = discovered.map(({ contribId }) => contribId);
      retireContributions(store, contribIds, changes, at);
      reprojectOrDropEdge(store, edgeId, "graph-growth:discovery-remove", changes);
    }
    store.settings.set(`${PREFIX}${digestOf(record)}`, removed);
    changes.add({ nodeIds: [fromNodeId, toNodeId] });
  });
  return removed;
}

/** A review's decision. A discovery needs no confirming, so only a rejection changes anything. */
export function decideDiscovery(
  store: SqliteStoreImpl,
  discoveryId: string,
  decision: string,
): DiscoveryItem | null {
  if (decision === "rejected") return removeDiscovery(store, { discoveryId, actor: "user" });
  const record = discoveryById(store, discoveryId);
  return record?.status === "active" && accessible(gateContext(store), record) ? record : null;
}

/** By its own id, or by that of its link, which is all that a card or a tool shows of it. */
export function discoveryById(store: SqliteStoreImpl, id: string): DiscoveryItem | null {
  const edge = store.graph.getEdge(id);
  const digest = edge ? digestOf(edge) : /^discovery_([0-9a-f]{64})$/.exec(id)?.[1];
  const discovery = digest ? storedDiscovery(store, digest) : null;
  return edge && discovery?.edgeId !== id ? null : discovery;
}
