import { useState } from "react";

/** Whether two lists hold the very same things in the same order. */
export function sameItems(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a === b || (a.length === b.length && a.every((item, index) => item === b[index]));
}

/** Hands back the list of the last drawing while a newly built one holds the same. */
export function useSameItems<Item>(items: readonly Item[]): readonly Item[] {
  const [kept, keep] = useState(items);
  if (sameItems(kept, items)) return kept;
  keep(items);
  return items;
}
