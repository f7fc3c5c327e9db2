import { oneLine } from "./white-space.ts";

/** Names on one line each, in their order, without empty and repeated ones. */
export function uniqueNames(names: readonly (string | null | undefined)[]): string[] {
  return [...new Set(names.map((name) => oneLine(name ?? "")))].filter(Boolean);
}
