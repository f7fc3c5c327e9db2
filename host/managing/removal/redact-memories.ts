import { sourceAttributionKey, stagedWindowOf } from "#publishing";
import {
  nowIso,
  type Assertion,
  type ContributionRecord,
  type DictionaryEntry,
  type SqliteStoreImpl,
} from "#store";
import { normalizeName } from "#text";
import { findMemory, writeTitle } from "../memory.ts";
import { saidWords } from "./said-words.ts";
import { TOMBSTONE } from "./tombstone.ts";

type Change = (text: string) => string;

/**
 * Takes removed words also out of what models made of the record: names, descriptions, titles and
 * summaries. `contribIds` are the contributions that quote them. Returns those that changed.
 */
export function redactMemories(
  store: SqliteStoreImpl,
  sourceId: string,
  removed: string,
  contribIds: ReadonlySet<string>,
): ContributionRecord[] {
  const remaining = store.chunks.listBySource(sourceId).map(({ content }) => content);
  const said = store.contributions.listBySource(sourceId).filter(isOfModels);
  const names = said.flatMap(({ assertion: { assetClass, name, aliases = [], ...rest } }) => [
    ...(assetClass === "entity" ? [name ?? "", ...aliases] : []),
    rest.assertedName ?? "",
  ]);
  const words = [
    ...store.dictionary.listPendingBySource(sourceId, Number.MAX_SAFE_INTEGER, true),
    ...store.dictionary.listProposedBy(sourceId),
  ];
  const phrases = [...names, ...words.map(({ term }) => term)];
  const { ofPassage, ofRecord } = saidWords(removed, remaining.join("\n"), phrases);

  const changed = said.filter((contribution) => {
    const { contribId, assertion } = contribution;
    const change = contribIds.has(contribId) ? ofPassage : ofRecord;
    const redacted = redactSaying(assertion, change);
    if (JSON.stringify(redacted) === JSON.stringify(assertion)) return false;
    const isNamedElsewhere = redacted.name !== assertion.name && hasOtherName(store, contribution);
    const { name: _, ...nameless } = redacted;
    const rest = isNamedElsewhere ? nameless : redacted;
    store.contributions.updateAssertion(contribId, rest, nowIso());
    if (redacted.name !== assertion.name) forgetCopies(store, contribution, ofRecord);
    const holderKey = sourceAttributionKey(sourceId, assertion);
    if (holderKey && holderKey !== sourceAttributionKey(sourceId, redacted)) {
      store.settings.delete(holderKey);
    }
    redactTitle(store, contribution, change);
    store.admin.forgetHistory(contribution);
    return true;
  });

  store.dictionary.removeSources([sourceId], words.filter(isToldOf(ofRecord)));
  const tags = store.tags.listForSource(sourceId).filter(({ name }) => ofPassage(name) !== name);
  store.tags.forgetForSource(
    sourceId,
    tags.map(({ tagId }) => tagId),
  );
  redactStaged(store, sourceId, { ofPassage, ofRecord });
  const source = store.sources.get(sourceId);
  if (source) {
    const { generatedTitle, pipelineStats } = source;
    const { summary, recordIntro } = pipelineStats;
    store.sources.update(sourceId, {
      generatedTitle: generatedTitle && ofRecord(generatedTitle),
      pipelineStats: {
        ...pipelineStats,
        ...(typeof summary === "string" && { summary: ofRecord(summary) }),
        ...(typeof recordIntro === "string" && { recordIntro: ofRecord(recordIntro) }),
      },
    });
  }
  return changed;
}

/** The user's own words stay, but not a memory that the user has only moved to another class. */
function isOfModels({ origin, assertion }: ContributionRecord): boolean {
  return origin !== "user" || Boolean(assertion.attributes?.reclassification);
}

/** A memory that nothing supports any more keeps its last title, whatever its contributions say. */
function redactTitle(
  store: SqliteStoreImpl,
  { memoryKind, memoryId }: ContributionRecord,
  change: Change,
): void {
  const memory = memoryKind === "edge" ? null : findMemory(store, memoryKind, memoryId);
  if (memory) writeTitle(store, memory, change(memory.title));
}

/** A person or thing that other records also name keeps the name that they give. */
function hasOtherName(
  store: SqliteStoreImpl,
  { memoryKind, memoryId, sourceId }: ContributionRecord,
): boolean {
  return store.contributions
    .listByMemory(memoryKind, memoryId, ["active", "provisional"])
    .some((other) => other.sourceId !== sourceId && !isCopy(other) && other.assertion.name);
}

/** Merges and confirmed words only repeat the names that records have given. */
function isCopy({ origin, assertion }: ContributionRecord): boolean {
  return origin === "user" && assertion.attributes?.metadataOnly === true;
}

/** Takes a removed name out of what was copied from it, unless another record gives the same one. */
function forgetCopies(
  store: SqliteStoreImpl,
  { memoryKind, memoryId, sourceId, assertion: { name = "" } }: ContributionRecord,
  change: Change,
): void {
  const said = store.contributions.listByMemory(memoryKind, memoryId);
  const copies = said.filter(isCopy);
  const others = said.filter((other) => other.sourceId !== sourceId && !isCopy(other));
  const form = normalizeName(name ?? "");
  if (others.some(({ assertion }) => normalizeName(assertion.name ?? "") === form)) return;
  for (const { contribId, assertion } of copies) {
    const redacted = redactSaying(assertion, change);
    const { name: copied, ...nameless } = redacted;
    const rest = copied === assertion.name ? redacted : nameless;
    store.contributions.updateAssertion(contribId, rest, nowIso());
  }
  for (const { entryId, targetNodeId } of store.dictionary.lookup(name ?? "")) {
    if (targetNodeId === memoryId) store.dictionary.remove(entryId);
  }
}

const TEXTS = ["name", "title", "description", "body", "fromState", "toState"] as const;
const LISTS = ["aliases", "participants"] as const;

type Saying = Pick<Assertion, (typeof TEXTS | typeof LISTS)[number] | "assertedName">;

function redactSaying<Said extends Saying>(saying: Said, change: Change): Said {
  const redacted = { ...saying };
  const isKept = keptBy(change);
  for (const field of TEXTS) {
    const text = saying[field];
    if (typeof text === "string") redacted[field] = change(text) as Said[typeof field];
  }
  for (const field of LISTS) {
    if (saying[field]) redacted[field] = saying[field].filter(isKept) as Said[typeof field];
  }
  if (!isKept(saying.assertedName)) redacted.assertedName = null;
  const { attributes } = saying as Pick<Assertion, "attributes">;
  const isSame = (["name", "title", "assertedName"] as const).every(
    (field) => redacted[field] === saying[field],
  );
  if (!attributes || (isSame && isKept(attributes.sourceSpeaker))) return redacted;
  const { dedupeKey: _key, mergedNames: _names, ...others } = attributes;
  if (!isKept(others.sourceSpeaker)) delete others.sourceSpeaker;
  return { ...redacted, attributes: others };
}

/** Whether nothing has to be removed from words. */
function keptBy(change: Change) {
  return (words: unknown) => typeof words !== "string" || change(words) === words;
}

/** Without the references that name what was removed. */
function redactReferences<Said extends object>(saying: Said, isKept: (name: unknown) => boolean) {
  const fields = Object.entries(saying).map(([field, value]: [string, unknown]) => {
    if (!/Refs?$/.test(field)) return [field, value];
    return [field, Array.isArray(value) ? value.filter(isKept) : isKept(value) ? value : undefined];
  });
  return Object.fromEntries(fields) as Said;
}

/** Whether a question about a word would tell what was removed, itself or in a meaning that it offers. */
function isToldOf(change: Change) {
  return ({ term, candidates }: Pick<DictionaryEntry, "term"> & { candidates: object[] }) => {
    const text = JSON.stringify([term, candidates]);
    return change(text) !== text;
  };
}

/** Redacts the stored answers of the record's runs, from which an interrupted run would publish again. */
function redactStaged(
  store: SqliteStoreImpl,
  sourceId: string,
  { ofPassage, ofRecord }: ReturnType<typeof saidWords>,
): void {
  const isTold = isToldOf(ofRecord);
  const isKept = keptBy(ofRecord);
  for (const { runId } of store.runs.listRunsBySource(sourceId)) {
    for (const window of store.runs.listWindows(runId)) {
      const staged = stagedWindowOf(window);
      if (!staged) {
        // A half-finished answer may quote the removed text, and its window is read again anyway.
        if (window.staged) store.runs.upsertWindow({ ...window, staged: null });
        continue;
      }
      const redact = <Item extends { change: object; quotes: readonly object[] }>(item: Item) => {
        const isConcerned = JSON.stringify(item.quotes).includes(TOMBSTONE);
        const change = redactSaying(item.change as Assertion, isConcerned ? ofPassage : ofRecord);
        return { ...item, change: redactReferences(change, isKept) };
      };
      const redacted = {
        ...staged,
        summary: ofRecord(staged.summary),
        tags: staged.tags.filter(keptBy(ofPassage)),
        assets: staged.assets.map(redact),
        edges: staged.edges.filter(({ change }) => isKept(change.from) && isKept(change.to)),
        events: staged.events.map(redact),
        dictionary: staged.dictionary.filter((word) => !isTold(word)),
        entities: staged.entities.filter(isKept),
        dropped: staged.dropped.map((item) => ({ ...item, name: ofPassage(item.name) })),
      };
      store.runs.upsertWindow({ ...window, staged: redacted });
    }
  }
}
