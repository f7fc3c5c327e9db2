import type { AssetResult } from "./asset-result.ts";
import {
  type Rename,
  distinct,
  renameBy,
  renameInAsset,
  renameInDraft,
  renameInEdge,
  renameInEvent,
} from "./references.ts";
import { claimFreeId } from "./unique-ids.ts";

/**
 * Joins what a second call on the same window added to the result of the first. What both report
 * stays twice; consolidation settles that.
 */
export function mergeAssetResults(first: AssetResult, extra: AssetResult): AssetResult {
  const assetId = renameColliding(first.assets, extra.assets);
  const eventId = renameColliding(first.memory_events, extra.memory_events);
  const assets = extra.assets.map((asset) => {
    const renamed = renameInAsset(asset, assetId);
    return { ...renamed, id: assetId(asset.id), eventRefs: (asset.eventRefs ?? []).map(eventId) };
  });
  const events = extra.memory_events.map((event) => {
    const renamed = renameInEvent(event, assetId);
    return event.id === undefined ? renamed : { ...renamed, id: eventId(event.id) };
  });
  return {
    ...first,
    tags: distinct([...first.tags, ...extra.tags]),
    assets: [...first.assets, ...assets],
    edges: [...first.edges, ...extra.edges.map((edge) => renameInEdge(edge, assetId))],
    memory_events: [...first.memory_events, ...events],
    dictionary: [
      ...first.dictionary,
      ...extra.dictionary.map((draft) => renameInDraft(draft, assetId)),
    ],
    dropped: [...first.dropped, ...extra.dropped],
    consumed: {
      tokens_in: first.consumed.tokens_in + extra.consumed.tokens_in,
      tokens_out: first.consumed.tokens_out + extra.consumed.tokens_out,
      cost_usd: first.consumed.cost_usd + extra.consumed.cost_usd,
    },
  };
}

type Named = { id?: string | undefined };

function renameColliding(first: readonly Named[], extra: readonly Named[]): Rename {
  const idsOf = (items: readonly Named[]) => new Set(items.flatMap(({ id }) => id || []));
  const [firstIds, extraIds] = [idsOf(first), idsOf(extra)];
  const taken = new Set([...firstIds, ...extraIds]);
  const colliding = [...extraIds].filter((id) => firstIds.has(id));
  return renameBy(new Map(colliding.map((id) => [id, claimFreeId(id, taken)])));
}
