import { sourceAttributionKey } from "#publishing";
import { nowIso, type ContributionRecord, type MemoryRef, type SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";
import { retitleAttitudes } from "../judgements/follow-memory.ts";
import { findMemory, writeTitle } from "../memory.ts";
import { isToldOf, keptBy, redactSaying } from "./redact-saying.ts";
import { redactStaged } from "./redact-staged.ts";
import { saidWords, type Change } from "./said-words.ts";

/**
 * Takes removed words also out of what models made of the record: names, descriptions, titles and
 * summaries. `contribIds` are the contributions that quote them. Returns those that changed.
 */
export function redactMemories(
  store: SqliteStoreImpl,
  sourceId: string,
  removed: string,
  contribIds: ReadonlySet<string>,
): MemoryRef[] {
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

  const attitudes: MemoryRef[] = [];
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
    attitudes.push(...redactTitle(store, contribution, change));
    store.admin.forgetHistory(contribution);
    return true;
  });

  store.dictionary.removeSources([sourceId], words.filter(isToldOf(ofRecord)));
  const isKept = keptBy(ofPassage);
  const tagIds = store.tags
    .listForSource(sourceId)
    .flatMap(({ name, tagId }) => (isKept(name) ? [] : tagId));
  store.tags.forgetForSource(sourceId, tagIds);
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
  return [...changed, ...attitudes];
}

/** The user's own words stay, but not a memory that the user has only moved to another class. */
function isOfModels({ origin, assertion }: ContributionRecord): boolean {
  return origin !== "user" || Boolean(assertion.attributes?.reclassification);
}

/**
 * A memory that nothing supports any more keeps its last title, whatever its contributions say. Returns the
 * user's attitudes to it, which repeat the title.
 */
function redactTitle(
  store: SqliteStoreImpl,
  { memoryKind, memoryId }: ContributionRecord,
  change: Change,
): MemoryRef[] {
  const memory = memoryKind === "edge" ? null : findMemory(store, memoryKind, memoryId);
  if (!memory) return [];
  const attitudes = retitleAttitudes(store, memory, change(memory.title));
  for (const attitude of attitudes) store.admin.forgetHistory(attitude);
  writeTitle(store, memory, change(memory.title));
  return attitudes;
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
