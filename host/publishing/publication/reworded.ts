import { numbersIn } from "#model-results";
import type { ContributionRecord, MemoryRef, SqliteStoreImpl } from "#store";
import { normalizeForMatch } from "#text";
import type { StagedQuote } from "../staging/staged-window.ts";
import { eventKeyOf } from "./event-key.ts";

type Said = Pick<ContributionRecord, "memoryKind" | "assertion">;

/** How many words two names must share for statements from one passage to be the same. */
const FEWEST_COMMON = 0.6;

/**
 * A lookup among the memories that the user has changed, for a new reading of their record. Models rarely
 * word a name twice alike, and a corrected statement must not come back beside its correction. It is the same
 * when it is of the same kind and date, quotes the same passage, and its name has mostly the same words.
 */
export function changedMemories(
  store: SqliteStoreImpl,
  earlier: readonly ContributionRecord[],
): (said: Said, quotes: readonly StagedQuote[]) => MemoryRef | null {
  const changed = (["node", "event"] as const).flatMap((memoryKind) => {
    const told = earlier.filter((said) => said.memoryKind === memoryKind && !isEntity(said));
    const memoryIds = [...new Set(told.map(({ memoryId }) => memoryId))];
    const ofMemories = store.contributions.listByMemories(memoryKind, memoryIds, ["active"]);
    return told.filter(({ memoryId }) =>
      ofMemories.get(memoryId)?.some(({ origin }) => origin === "user"),
    );
  });
  const known = changed.map((said) => ({
    said,
    frame: frameOf(said),
    quotes: store.evidence.listByContrib(said.contribId).map(({ quote }) => quote ?? ""),
  }));
  return (said, quotes) => {
    if (known.length === 0 || isEntity(said)) return null;
    const frame = frameOf(said);
    const texts = quotes.map(({ quote }) => quote);
    const [best] = known
      .filter((each) => each.frame === frame && shareWords(each.quotes, texts))
      .map((each) => ({ ...each.said, common: commonWords(nameOf(each.said), nameOf(said)) }))
      .filter(({ common }) => common >= FEWEST_COMMON)
      .toSorted((a, b) => b.common - a.common);
    return best ? { memoryKind: best.memoryKind, memoryId: best.memoryId } : null;
  };
}

function isEntity({ assertion }: Said): boolean {
  return assertion.assetClass === "entity";
}

function nameOf({ assertion: { name, title } }: Said): string {
  return normalizeWords(name ?? title ?? "");
}

/** What must be equal besides the words. */
function frameOf(said: Said): string {
  const { assetClass, kind } = said.assertion;
  const event = { ...said.assertion, title: "", subjectKind: "unknown", subjectId: null } as const;
  return [said.memoryKind, assetClass, kind, eventKeyOf(event), numbersIn(nameOf(said))].join("|");
}

function shareWords(some: readonly string[], others: readonly string[]): boolean {
  const texts = others.map(normalizeForMatch);
  return some
    .map(normalizeForMatch)
    .some((one) =>
      texts.some((other) => one && other && (one.includes(other) || other.includes(one))),
    );
}

const normalizeWords = (text: string) => text.normalize("NFKC").toLowerCase();

/** Of all words in two names, or characters where no spaces part them, the share that both have. */
function commonWords(a: string, b: string): number {
  const [one, other] = [a, b].map(
    (name) => new Set(name.match(/\p{Script=Han}|[^\P{L}\p{Script=Han}]+|\d+/gu)),
  ) as [Set<string>, Set<string>];
  return one.intersection(other).size / Math.max(1, one.union(other).size);
}
