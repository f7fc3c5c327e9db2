import { newId, type DictionaryEntry, type KnownName, type SqliteStoreImpl } from "#store";
import { compareTexts, normalizeName } from "#text";
import type { AssetClass, EntityKind, MergeReason } from "#vocabulary";
import { similarNameEligible, similarNames } from "./similar-names.ts";

/** An entity as a model found it in a text. */
export type EntityMention = {
  localId: string;
  name: string;
  aliases: readonly string[];
  kind: EntityKind;
  /** The field in which it is spoken of, if the model named one. */
  domain?: string | undefined;
  /** The node that the model says it is. */
  existingRef: string | null;
};

export type EntityResolution = {
  nodeId: string;
  isNew: boolean;
  identityAmbiguous: boolean;
  /** Nodes that may be the same entity; the user decides. */
  mergeCandidates: { otherId: string; reason: MergeReason }[];
};

/** Limits the merge candidates of one mention: the user can't decide on a thousand entities of one name. */
const MOST_CANDIDATES = 20;

/**
 * The node that a mention belongs to. Only an identity that the user confirmed leads to an existing
 * node; equal and similar names and the model's own word are candidates for the user to decide.
 */
export function resolveEntity(store: SqliteStoreImpl, mention: EntityMention): EntityResolution {
  const { kind, existingRef } = mention;
  const names = [mention.name, ...mention.aliases].map((name) => name.trim()).filter(Boolean);
  const normalNames = names.map(normalizeName).filter(Boolean);
  const target =
    confirmedTarget(store, mention, names) ?? store.graph.names.aliasTarget(normalNames, kind);
  if (target && store.graph.getNode(target)) {
    return { nodeId: target, isNew: false, identityAmbiguous: false, mergeCandidates: [] };
  }

  const candidates = new Map<string, MergeReason>();
  const propose = (entities: readonly KnownName[], reason: MergeReason) => {
    for (const { nodeId } of entities) {
      if (candidates.size < MOST_CANDIDATES && !candidates.has(nodeId)) {
        candidates.set(nodeId, reason);
      }
    }
  };
  const identityAmbiguous = existingRef !== null && store.graph.getNode(existingRef) !== null;
  if (identityAmbiguous) candidates.set(existingRef, "model_link");

  const { names: index } = store.graph;
  propose(index.called(normalNames, kind, MOST_CANDIDATES), "same_name");
  if (candidates.size < MOST_CANDIDATES && normalNames.some(similarNameEligible)) {
    const similar = index
      .maybeSimilar(normalNames, kind)
      .filter((entity) => similarNames(normalNames, namesOf(entity)));
    propose(similar, "similar_name");
  }
  const mergeCandidates = [...candidates].map(([otherId, reason]) => ({ otherId, reason }));
  return { nodeId: newId("node"), isNew: true, identityAmbiguous, mergeCandidates };
}

/**
 * The node that the user's dictionary gives for the mention. Two people may share a short name, so where the
 * dictionary knows only another name of the mention, the node must bear the mention's own name too.
 */
function confirmedTarget(
  store: SqliteStoreImpl,
  mention: EntityMention,
  [ownName = "", ...otherNames]: readonly string[],
): string | null {
  const [target] = meaningsOf(store, ownName, mention);
  if (target?.nodeId) return target.nodeId;
  const others = otherNames.flatMap((name) => meaningsOf(store, name, mention));
  return others.find((other) => other.nodeId && isCalled(other, ownName))?.nodeId ?? null;
}

/** The mention's other names, without those that the user has confirmed for somebody else. */
export function ownAliases(
  store: SqliteStoreImpl,
  mention: Pick<EntityMention, "name" | "aliases" | "domain"> & { kind: string },
): string[] {
  return mention.aliases.filter((alias) => {
    const meanings = meaningsOf(store, alias.trim(), mention);
    return meanings.length === 0 || meanings.some((meaning) => isCalled(meaning, mention.name));
  });
}

/** What a confirmed word stands for: an entity, or only a full name that the user typed. */
type Meaning = Pick<KnownName, "name" | "aliases"> & { nodeId: string | null };

/**
 * What the user has confirmed that a word means where something of this kind is spoken of. A person and a
 * project may share a name, and an abbreviation may hold in one field only.
 */
function meaningsOf(
  store: SqliteStoreImpl,
  word: string,
  { kind, domain }: { kind: string; domain?: string | undefined },
): Meaning[] {
  const field = normalizeName(domain ?? "");
  return store.dictionary.lookup(word).flatMap((entry): Meaning[] => {
    const { targetNodeId: target, entryType, scopeDomain } = entry;
    const isElsewhere = field && scopeDomain && normalizeName(scopeDomain) !== field;
    if (!target || (isElsewhere && entryType !== "alias")) return [];
    const node = store.graph.getNode(target);
    if (node) return node.assetClass === "entity" && node.kind === kind ? [node] : [];
    return [oldestCalled(store, target, kind) ?? typedName(store, entry, kind)];
  });
}

/** Until a record gives the full name that the user typed, whoever goes by the word itself is meant. */
function typedName(store: SqliteStoreImpl, { term, targetNodeId }: DictionaryEntry, kind: string) {
  const nodeId = oldestCalled(store, term, kind)?.nodeId ?? null;
  return { nodeId, name: targetNodeId!, aliases: [term] };
}

function oldestCalled({ graph }: SqliteStoreImpl, name: string, kind: string): KnownName | null {
  const called = graph.names.called([normalizeName(name)], kind as EntityKind, MOST_CANDIDATES);
  // Ids begin with their creation time, so the smallest is the oldest.
  return called.toSorted((a, b) => compareTexts(a.nodeId, b.nodeId))[0] ?? null;
}

function isCalled(meaning: Meaning, name: string): boolean {
  return namesOf(meaning).includes(normalizeName(name));
}

function namesOf({ name, aliases }: Pick<KnownName, "name" | "aliases">): string[] {
  return [name, ...aliases].map(normalizeName);
}

/** The key under which a run's statements with the same class, kind and name share one node. */
export function nodeCandidateKey(
  assetClass: AssetClass | null | undefined,
  kind: string,
  name: string,
): string {
  return [assetClass ?? "", kind, normalizeName(name)].join("|");
}
