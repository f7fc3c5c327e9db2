import {
  consolidateAssetResult,
  renameInAsset,
  renameInEvent,
  type AssetChange,
  type AssetResult,
  type MemoryEventChange,
} from "#model-results";
import { eventIdOf } from "#publishing";
import { normalizeName } from "#text";
import { removeAssets } from "../windows/prior-tail.ts";
import type { Blocking } from "./summaries.ts";

export type Patch = { result: AssetResult; replaced: string[]; removed: string[] };

/** An asset or event with what it is recognised by in another answer. */
type Known<Item> = {
  item: Item;
  id: string;
  /** Whether the model gave the id; an event may have only its position. */
  isIdGiven: boolean;
  name: string;
  /** Tells apart items of one name. */
  content: string;
};

/**
 * Takes from a redo only what replaces the flagged items of the previous result; a flagged item that the
 * redo lacks goes. `previous` is consolidated, so that its ids are those that the verdict names.
 */
export function patchRewash(
  previous: AssetResult,
  redoneAnswer: AssetResult,
  blocking: readonly Blocking[],
): Patch {
  const redone = consolidateAssetResult(redoneAnswer);
  const assets = pair(
    knownAssets(previous),
    knownAssets(redone),
    blocking.flatMap((found) => ("asset" in found ? found.asset : [])),
  );
  const events = pair(
    knownEvents(previous),
    knownEvents(redone),
    blocking.flatMap((found) => ("event" in found ? found.event : [])),
  );

  // A model numbers each answer anew. References to earlier windows and to the library are in neither list.
  const formerIds = new Map([...assets.formerIds, ...events.formerIds]);
  const localIds = new Set([previous, redone].flatMap(idsIn));
  const formerId = (ref: string) => formerIds.get(ref) ?? (localIds.has(ref) ? "" : ref);
  const isLeft = (eventRef: string) => eventRef !== "" && !events.gone.includes(eventRef);

  const patched: AssetResult = {
    ...previous,
    assets: previous.assets
      .map((asset) => {
        const replacing = assets.replacing.get(asset.id);
        return replacing ? { ...assetWith(replacing, formerId), id: asset.id } : asset;
      })
      .map((asset) =>
        asset.eventRefs ? { ...asset, eventRefs: asset.eventRefs.filter(isLeft) } : asset,
      ),
    memory_events: knownEvents(previous)
      .filter(({ id }) => isLeft(id))
      .map(({ item, id }) => {
        const replacing = events.replacing.get(id);
        return replacing ? { ...eventWith(replacing, formerId), id: item.id } : item;
      }),
  };
  return {
    result: removeAssets(patched, assets.gone, "high_risk"),
    replaced: [...assets.replacing.keys(), ...events.replacing.keys()],
    removed: [...assets.gone, ...events.gone],
  };
}

/** Finds the flagged items again in the redo, and for every item of the redo the id that it had before. */
function pair<Item>(previous: Known<Item>[], redone: Known<Item>[], flaggedIds: string[]) {
  const flagged = previous.filter(({ id }) => flaggedIds.includes(id));
  const sound = previous.filter(({ id }) => !flaggedIds.includes(id));
  const formerNames = new Set(previous.map(({ name }) => name));
  const formerIds = new Map<string, string>();
  for (const { id, name, content } of redone) {
    const namesakes = previous.filter((former) => former.name === name && former.isIdGiven);
    const former = namesakes.find((one) => one.content === content) ?? namesakes[0];
    if (former) formerIds.set(id, former.id);
  }

  // An item of the redo that repeats a sound one can't replace a flagged one of the same name.
  const open = new Set(
    redone.filter(
      ({ name, content }) => !sound.some((one) => one.name === name && one.content === content),
    ),
  );
  const replacing = new Map<string, Item>();
  const gone: string[] = [];
  for (const former of flagged) {
    const isRenamed = ({ id, isIdGiven, name }: Known<Item>) =>
      isIdGiven && id === former.id && !formerNames.has(name);
    const match =
      [...open].findLast(({ name }) => name === former.name) ?? [...open].find(isRenamed);
    if (!match) {
      gone.push(former.id);
      continue;
    }
    open.delete(match);
    replacing.set(former.id, match.item);
    if (former.isIdGiven) formerIds.set(match.id, former.id);
  }
  return { replacing, gone, formerIds };
}

function knownAssets({ assets }: AssetResult): Known<AssetChange>[] {
  return assets.map((item) => {
    const { id, name, kind, assertedBy, assertedName, stance } = item;
    const content = JSON.stringify([kind, assertedBy, assertedName, stance, item.description]);
    return { item, id, isIdGiven: true, name: normalizeName(name), content };
  });
}

function knownEvents({ memory_events: events }: AssetResult): Known<MemoryEventChange>[] {
  return events.map((item, index) => ({
    item,
    id: eventIdOf(item, index),
    isIdGiven: Boolean(item.id),
    name: normalizeName(item.title),
    content: JSON.stringify([item.eventType, item.occurredAt]),
  }));
}

function idsIn({ assets, memory_events: events, dropped }: AssetResult): string[] {
  return [...assets, ...events, ...dropped].flatMap(({ id }) => id ?? []);
}

/** `formerId` answers "" for a reference that is to be cleared. */
function assetWith(asset: AssetChange, formerId: (ref: string) => string): AssetChange {
  const { aboutRefs = [], eventRefs = [], ...rest } = renameInAsset(asset, formerId);
  return {
    ...withoutClearedRefs(rest),
    aboutRefs: aboutRefs.filter(Boolean),
    eventRefs: eventRefs.map(formerId),
  };
}

function eventWith(event: MemoryEventChange, formerId: (ref: string) => string): MemoryEventChange {
  const renamed = renameInEvent(event, formerId);
  return { ...withoutClearedRefs(renamed), participants: renamed.participants.filter(Boolean) };
}

function withoutClearedRefs<Item extends object>(item: Item): Item {
  const fields = Object.entries(item).filter(
    ([name, value]) => !name.endsWith("Ref") || value !== "",
  );
  return Object.fromEntries(fields) as Item;
}
