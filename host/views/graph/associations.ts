import type { NodeDetail, TimelineDetail } from "#api";
import { correctedContributions } from "#memory";
import type { Assertion, SqliteStoreImpl } from "#store";
import { isContent } from "#vocabulary";
import { newestFirst, shown } from "./shown.ts";

type Associations = Pick<NodeDetail, "relatedEntities" | "relatedEvents">;

/** The contributions that speak for a node at present, as the user's corrections left them; oldest first. */
export function liveContributions(store: SqliteStoreImpl, nodeIds: readonly string[]) {
  const all = store.contributions.listByMemories("node", nodeIds);
  return (nodeId: string) =>
    correctedContributions(all.get(nodeId) ?? []).filter(
      ({ status }) => status === "active" || status === "provisional",
    );
}

/**
 * The entities that claims name, in the order of their first mention. Who holds one of the claims counts as
 * a holder, even if others are about them.
 */
export function entityRoles(claims: readonly Assertion[]): Map<string, "holder" | "about"> {
  const roles = new Map<string, "holder" | "about">();
  for (const { assertedEntityId, aboutEntityIds = [] } of claims) {
    if (assertedEntityId) roles.set(assertedEntityId, "holder");
    for (const entityId of aboutEntityIds) roles.getOrInsert(entityId, "about");
  }
  return roles;
}

/** Only what the node's own claims refer to: nothing is guessed from a name or a shared record. */
export function nodeAssociations(store: SqliteStoreImpl, nodeId: string): Associations {
  const claims = liveContributions(store, [nodeId])(nodeId).map(({ assertion }) => assertion);
  const events = store.memory.getMany(claims.flatMap((claim) => claim.sourceEventIds ?? []));
  return {
    relatedEntities: [...entityRoles(claims)].flatMap(([entityId, role]) => {
      const entity = store.graph.getNode(entityId);
      if (!shown(entity) || entity.assetClass !== "entity") return [];
      return { nodeId: entityId, name: entity.name, kind: entity.kind, role };
    }),
    relatedEvents: [...events.values()]
      .filter(({ visibility }) => visibility !== "hidden")
      .map(({ eventId, title, occurredAt }) => ({ eventId, title, occurredAt })),
  };
}

/** The knowledge and the views that were drawn from an event. */
export function derivedAssets(
  store: SqliteStoreImpl,
  eventId: string,
): TimelineDetail["derivedAssets"] {
  const nodeIds = store.graph.nodeIdsFromEvent(eventId);
  const liveOf = liveContributions(store, nodeIds);
  return newestFirst(store.graph.getNodes(nodeIds).values())
    .filter((node) => shown(node) && isContent(node))
    .filter(({ nodeId }) =>
      liveOf(nodeId).some((c) => c.assertion.sourceEventIds?.includes(eventId)),
    )
    .map(({ nodeId, name, assetClass, kind }) => ({ nodeId, name, assetClass, kind }));
}
