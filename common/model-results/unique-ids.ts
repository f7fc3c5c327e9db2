import type { AssetResult } from "./asset-result.ts";

/** A free variant of an id that is taken; it is taken from then on. */
export function claimFreeId(id: string, taken: Set<string>): string {
  let free = id;
  while (taken.has(free)) free += "~2";
  taken.add(free);
  return free;
}

/** What the model can have meant by an id: itself, or what it was before `claimFreeId` had to vary it. */
export function idsMeantBy(id: string): string[] {
  return [id, id.split("~2", 1)[0]!];
}

/**
 * Gives every asset and event of a result an id of its own, because publishing writes each id only
 * once. References keep meaning the first bearer of an id, except that `eventRefs` can only mean
 * events and so follow one that had to leave its id to an asset.
 */
export function withUniqueIds(result: AssetResult): AssetResult {
  const { assets, memory_events: events } = result;
  const taken = new Set([...assets, ...events].flatMap(({ id }) => id ?? []));
  const borne = new Set<string>();
  const own = (id: string) => {
    const unique = borne.has(id) ? claimFreeId(id, taken) : id;
    borne.add(unique);
    return unique;
  };

  const uniqueAssets = assets.map((asset) => ({ ...asset, id: own(asset.id) }));
  const eventIds = new Map<string, string>();
  const uniqueEvents = events.map((event) => {
    if (event.id === undefined) return event;
    const id = own(event.id);
    if (!eventIds.has(event.id)) eventIds.set(event.id, id);
    return { ...event, id };
  });
  return {
    ...result,
    assets: uniqueAssets.map((asset) =>
      asset.eventRefs
        ? { ...asset, eventRefs: asset.eventRefs.map((ref) => eventIds.get(ref) ?? ref) }
        : asset,
    ),
    memory_events: uniqueEvents,
  };
}
