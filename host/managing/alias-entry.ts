import { shortHash, type SqliteStoreImpl } from "#store";

/**
 * Settles in the user's dictionary that a name means a node; a proposal of the same name becomes this. A
 * person and a project may share a name: each keeps an entry of its own, as another version of the word.
 */
export function confirmAliasEntry(
  { dictionary, graph }: SqliteStoreImpl,
  term: string,
  nodeId: string,
  now: string,
): void {
  const kindOf = (target: string | null) => (target ? graph.getNode(target)?.kind : undefined);
  const kind = kindOf(nodeId);
  const known = dictionary
    .lookup(term)
    .filter((entry) => entry.term === term && entry.entryType === "alias" && !entry.scopeDomain);
  const others = known.filter((entry) => (kindOf(entry.targetNodeId) ?? kind) !== kind);
  const own = known.find((entry) => !others.includes(entry));
  const version = own?.version ?? 1 + Math.max(0, ...others.map((entry) => entry.version));
  dictionary.upsert({
    entryId: own?.entryId ?? `dict_${shortHash(`${term}||alias${version > 1 ? version : ""}`)}`,
    term,
    scopeDomain: "",
    targetNodeId: nodeId,
    entryType: "alias",
    exampleSpan: "",
    confirmedFrom: null,
    voiceprintRef: null,
    version,
    status: "confirmed",
    createdAt: now,
    updatedAt: now,
  });
}
