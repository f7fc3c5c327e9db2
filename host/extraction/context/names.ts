import { oneLine } from "#text";

/** Names on one line each, without empty and repeated ones. */
export function uniqueNames(names: readonly string[]): string[] {
  return [...new Set(names.map(oneLine))].filter(Boolean);
}
