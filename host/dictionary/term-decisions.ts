import type { DictionaryDecision } from "#model-results";
import type { DictionaryEntry, SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";
import { distinctNames, rewrittenEntry } from "./rewrite-group.ts";
import type { TermGroup } from "./term-groups.ts";

/** Drops, merges and folds the words of a batch. What the user has answered meanwhile stands. */
export function applyTermDecisions(
  store: SqliteStoreImpl,
  batch: readonly TermGroup[],
  decisions: readonly DictionaryDecision[],
): { dropped: number; merged: number; kept: number } {
  const { dictionary } = store;
  const groups = batch
    .map((group) => ({ ...group, rows: group.rows.flatMap((row) => stillPending(store, row)) }))
    .filter(({ rows }) => rows.length > 0);
  const byTerm = new Map(groups.map((group) => [normalizeName(group.term), group]));
  const decided = new Map<TermGroup, DictionaryDecision>();
  for (const decision of decisions) {
    const group = byTerm.get(normalizeName(decision.term));
    if (group && !decided.has(group)) decided.set(group, decision);
  }

  const merges = new Map<TermGroup, TermGroup>();
  for (const group of groups) {
    const main = mainGroupOf(group, decided, byTerm);
    if (main) merges.set(group, main);
  }
  const joining = Map.groupBy(merges.keys(), (group) => merges.get(group)!);

  const counts = { dropped: 0, merged: merges.size, kept: 0 };
  for (const group of groups) {
    const decision = decided.get(group);
    if (decision?.action === "merge") continue;
    const joined = joining.get(group) ?? [];
    if (decision?.action === "drop") {
      for (const row of [group, ...joined].flatMap(({ rows }) => rows)) {
        dictionary.remove(row.entryId);
      }
      counts.dropped++;
      continue;
    }
    if (!decision && joined.length === 0) continue;
    const spellings = joined.flatMap(({ term, rows }) => [
      term,
      ...rows.flatMap(({ aliases }) => aliases),
    ]);
    const aliases = distinctNames([...spellings, ...(decision?.aliases ?? [])], group.term);

    const entry = rewrittenEntry(store, group, decision, aliases);
    // The others go first: one of them may stand for the very word and domain that is written now.
    for (const row of [group, ...joined].flatMap(({ rows }) => rows)) {
      if (row.entryId !== entry.entryId) dictionary.mergeInto(row.entryId, entry.entryId);
    }
    dictionary.upsert(entry);
    counts.kept++;
  }
  return counts;
}

function stillPending(store: SqliteStoreImpl, { entryId }: DictionaryEntry): DictionaryEntry[] {
  const entry = store.dictionary.get(entryId);
  return entry?.status === "pending" ? [entry] : [];
}

/** Where a merge leads in the end; null without one, and when merges form a circle. */
function mainGroupOf(
  group: TermGroup,
  decided: ReadonlyMap<TermGroup, DictionaryDecision>,
  byTerm: ReadonlyMap<string, TermGroup>,
): TermGroup | null {
  const passed = new Set<TermGroup>();
  let main = group;
  for (;;) {
    const decision = decided.get(main);
    if (decision?.action !== "merge") return main === group ? null : main;
    passed.add(main);
    const next = byTerm.get(normalizeName(decision.into ?? ""));
    if (!next || passed.has(next)) return null;
    main = next;
  }
}
