// States and kinds of the library's own bookkeeping; no model ever fills them in.

/** Which table of memories an id belongs to. */
export const MemoryKind = ["node", "edge", "event"] as const;
export type MemoryKind = (typeof MemoryKind)[number];

/** The state of an extraction run that the user sees. */
export const RunStatus = [
  "queued",
  "waiting",
  "running",
  "done",
  "failed",
  "cancelled",
  "interrupted",
] as const;
export type RunStatus = (typeof RunStatus)[number];

export const RunKind = ["full", "overview", "increment"] as const;
export type RunKind = (typeof RunKind)[number];

export const WindowStatus = ["pending", "running", "staged", "published", "failed"] as const;
export type WindowStatus = (typeof WindowStatus)[number];

/** Who made an assertion: an extraction run, the user, or the system. */
export const ContributionOrigin = ["extract", "user", "system"] as const;
export type ContributionOrigin = (typeof ContributionOrigin)[number];

/**
 * A provisional contribution becomes active with its run, or retracted; an active one is retired
 * by a later extraction of the same content or with its source.
 */
export const ContributionStatus = ["provisional", "active", "retracted", "retired"] as const;
export type ContributionStatus = (typeof ContributionStatus)[number];

export const EvidenceStatus = ["active", "retracted", "retired"] as const;
export type EvidenceStatus = (typeof EvidenceStatus)[number];

/** How a chunk's text came to be. */
export const TextOrigin = ["verbatim", "parsed", "image_description", "model_authored"] as const;
export type TextOrigin = (typeof TextOrigin)[number];

export const MergeReason = ["same_name", "model_link", "similar_name"] as const;
export type MergeReason = (typeof MergeReason)[number];

export const MergeStatus = ["pending", "confirmed", "rejected"] as const;
export type MergeStatus = (typeof MergeStatus)[number];

/** What an operation snapshot records. */
export const OperationKind = [
  "delete",
  "rescope",
  "bind_identity",
  "correct",
  "reclassify",
  "restrict",
  "attitude",
  "confirm",
  "dispute",
  "recover",
  "merge",
] as const;
export type OperationKind = (typeof OperationKind)[number];

/** The user in the window, a model through an approved memory tool, or the system. */
export const OperationActor = ["user", "model", "system"] as const;
export type OperationActor = (typeof OperationActor)[number];

export const OperationStatus = ["applied", "reverted", "blocked"] as const;
export type OperationStatus = (typeof OperationStatus)[number];

/** How readily a node is brought into an answer; says nothing about its importance. */
export const CallState = ["pinned_hot", "auto_hot", "standard", "restricted"] as const;
export type CallState = (typeof CallState)[number];

/** "hidden" rows are left out wherever they are not asked for explicitly. */
export const Visibility = ["synced", "shadow", "hidden"] as const;
export type Visibility = (typeof Visibility)[number];

export const EdgeStatus = ["active", "candidate", "superseded", "expired"] as const;
export type EdgeStatus = (typeof EdgeStatus)[number];

export const DictionaryStatus = ["pending", "confirmed", "rejected", "superseded"] as const;
export type DictionaryStatus = (typeof DictionaryStatus)[number];

/** The kind of a record. */
export const MediaType = ["conversation", "audio", "document", "image", "webpage"] as const;
export type MediaType = (typeof MediaType)[number];

/** The channel through which a record arrived. */
export const IngestVia = ["upload", "paste", "api", "mcp", "pull", "chat"] as const;
export type IngestVia = (typeof IngestVia)[number];

/** The forms in which a record's body is rendered. */
export const DocFormat = ["conversation_md", "markdown", "plain_text"] as const;
export type DocFormat = (typeof DocFormat)[number];

/** The state of a record's original file. */
export const OriginStatus = ["intact", "asset_only", "pending_reconnect", "corrupted"] as const;
export type OriginStatus = (typeof OriginStatus)[number];

/** Where the shown title of a record comes from. */
export const TitleOrigin = ["user", "source", "ai", "temp"] as const;
export type TitleOrigin = (typeof TitleOrigin)[number];
