import { isObject } from "#text";
import { membersOf, readStored, useStored, writeStored } from "./stored.ts";

const KEY = "kestrilon.agent.groups";

/** How the sidebar shows the chats of each working folder. */
export interface GroupPreferences {
  /** Folders as the user arranged them. */
  order: string[];
  /** Groups that are folded. */
  collapsed: string[];
  /** Aliases by folder. */
  names: Record<string, string>;
  /** When the user removed a folder's group, in milliseconds since the epoch. */
  ungrouped: Record<string, number>;
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];

function membersOfType<Value>(value: unknown, type: string): Record<string, Value> {
  if (!isObject(value)) return {};
  const kept = Object.entries(value).filter(([, member]) => typeof member === type);
  return Object.fromEntries(kept) as Record<string, Value>;
}

function parse(stored: string | null): GroupPreferences {
  const { order, collapsed, names, ungrouped } = membersOf(stored);
  return {
    order: textsOf(order),
    collapsed: textsOf(collapsed),
    names: membersOfType(names, "string"),
    ungrouped: membersOfType(ungrouped, "number"),
  };
}

let last = { stored: null as string | null, preferences: parse(null) };

/** The same text gives the same object, so that nothing renders again without a change. */
function preferencesOf(stored: string | null): GroupPreferences {
  if (last.stored !== stored) last = { stored, preferences: parse(stored) };
  return last.preferences;
}

export function getGroupPrefs(): GroupPreferences {
  return preferencesOf(readStored(KEY));
}

export function useGroupPrefs(): GroupPreferences {
  return preferencesOf(useStored(KEY));
}

function change(part: Partial<GroupPreferences>): void {
  writeStored(KEY, JSON.stringify({ ...getGroupPrefs(), ...part }));
}

export function setGroupOrder(order: string[]): void {
  change({ order });
}

export function toggleGroupCollapsed(key: string): void {
  const { collapsed } = getGroupPrefs();
  const others = collapsed.filter((entry) => entry !== key);
  change({ collapsed: others.length < collapsed.length ? others : [...collapsed, key] });
}

/** An empty name takes the alias away. */
export function setGroupName(folder: string, name: string): void {
  const { [folder]: _, ...others } = getGroupPrefs().names;
  const alias = name.trim();
  change({ names: alias ? { ...others, [folder]: alias } : others });
}

/** Removes a folder's group; its chats stay, and a new one brings the group back. */
export function ungroupCwd(folder: string, at = Date.now()): void {
  const { order, ungrouped } = getGroupPrefs();
  change({
    ungrouped: { ...ungrouped, [folder]: at },
    order: order.filter((entry) => entry !== folder),
  });
}
