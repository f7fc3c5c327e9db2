import { shortHash, type SqliteStoreImpl } from "#store";

/** Settles in the user's dictionary that a name means a node; a proposal of the same name becomes this. */
export function confirmAliasEntry(
  store: SqliteStoreImpl,
  term: string,
  nodeId: string,
  now: string,
): void {
  store.dictionary.upsert({
    entryId: `dict_${shortHash(`${term}||alias`)}`,
    term,
    scopeDomain: "",
    targetNodeId: nodeId,
    entryType: "alias",
    exampleSpan: "",
    confirmedFrom: null,
    voiceprintRef: null,
    version: 1,
    status: "confirmed",
    createdAt: now,
    updatedAt: now,
  });
}
