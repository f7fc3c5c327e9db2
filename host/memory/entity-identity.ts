import { newId, type KnownName, type SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";
import type { AssetClass, EntityKind, MergeReason } from "#vocabulary";
import { similarNameEligible, similarNames } from "./similar-names.ts";

/** An entity as a model found it in a text. */
export type EntityMention = {
  localId: string;
  name: string;
  aliases: readonly string[];
  kind: EntityKind;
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

/** A name in a thousand records must not be put to the user a thousand times over. */
const MOST_CANDIDATES = 20;

/**
 * The node that a mention belongs to. Only an identity that the user confirmed leads to an existing
 * node; equal and similar names and the model's own word are candidates for the user to decide.
 */
export function resolveEntity(store: SqliteStoreImpl, mention: EntityMention): EntityResolution {
  const { kind, existingRef } = mention;
  const names = [mention.name, ...mention.aliases].map((name) => name.trim()).filter(Boolean);
  const normalNames = names.map(normalizeName).filter(Boolean);
  const target = confirmedTarget(store, names) ?? store.graph.names.aliasTarget(normalNames, kind);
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
  [ownName = "", ...otherNames]: readonly string[],
): string | null {
  const [target] = store.dictionary.confirmedTargets(ownName);
  if (target) return target;
  const others = otherNames.flatMap((name) => store.dictionary.confirmedTargets(name));
  return others.find((target) => isCalled(store, target, ownName)) ?? null;
}

/** The mention's other names, without those that the user has confirmed for somebody else. */
export function ownAliases(
  store: SqliteStoreImpl,
  { name, aliases }: Pick<EntityMention, "name" | "aliases">,
): string[] {
  return aliases.filter((alias) => {
    const targets = store.dictionary.confirmedTargets(alias.trim());
    return targets.length === 0 || targets.some((target) => isCalled(store, target, name));
  });
}

/** Whether what the dictionary gives for a word, a node or a full name that the user typed, is called so. */
function isCalled({ graph }: SqliteStoreImpl, target: string, name: string): boolean {
  const names = namesOf(graph.getNode(target) ?? { name: target, aliases: [] });
  return names.includes(normalizeName(name));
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
