import type { KnownName, SqliteStoreImpl } from "#store";
import type { EntityKind, MergeReason } from "#vocabulary";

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

/**
 * The node that a mention belongs to. Only an identity that the user confirmed leads to an existing
 * node; equal and similar names and the model's own word are candidates for the user to decide.
 * The library's entities are found by themselves; `created` are those that have no row yet.
 */
export function resolveEntity(
  _store: SqliteStoreImpl,
  _mention: EntityMention,
  _created: readonly KnownName[],
): EntityResolution {
  throw new Error("Entities cannot be resolved yet");
}
