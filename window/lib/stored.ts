import { useSyncExternalStore } from "react";
import { parseObject } from "#text";

const listeners = new Set<() => void>();

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** A small preference or note; null when there is none or the storage is closed to us. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Null takes the entry away. What cannot be stored is not kept. */
export function writeStored(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    return;
  }
  for (const listener of listeners) listener();
}

/** The stored text; the component renders again only when it changes. */
export function useStored(key: string): string | null {
  return useSyncExternalStore(subscribe, () => readStored(key));
}

/** The members of a stored JSON object; none when the text is anything else. */
export function membersOf(stored: string | null): Record<string, unknown> {
  return parseObject(stored ?? "") ?? {};
}
