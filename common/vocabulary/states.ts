// Evidence and the life of a memory.

/** Stated in the text, inferred, or doubtful. */
export const EvidenceLevel = ["direct", "inferred", "ambiguous"] as const;
export type EvidenceLevel = (typeof EvidenceLevel)[number];

/** Whether a quote can be located uniquely in the source text. */
export const MatchStatus = ["matched", "ambiguous", "unmatched"] as const;
export type MatchStatus = (typeof MatchStatus)[number];

/** "ui_action" points to the snapshot of a user's operation; "inference" to the graph's own audit. */
export const EvidenceKind = ["quote", "ui_action", "inference"] as const;
export type EvidenceKind = (typeof EvidenceKind)[number];

/** Written by operations in the interface only; never changes attribution or stance. */
export const VerificationStatus = ["unverified", "user_confirmed", "disputed"] as const;
export type VerificationStatus = (typeof VerificationStatus)[number];

export const LifecycleStatus = [
  "active",
  "candidate",
  "superseded",
  "disputed",
  "expired",
] as const;
export type LifecycleStatus = (typeof LifecycleStatus)[number];

export const CandidateReason = [
  "no_evidence",
  "run_failed",
  "assistant_unconfirmed",
  "ambiguous_identity",
] as const;
export type CandidateReason = (typeof CandidateReason)[number];

/** Of knowledge of kind "claim" only. */
export const KnowledgeState = ["supported", "disputed", "refuted"] as const;
export type KnowledgeState = (typeof KnowledgeState)[number];

/** Of cognition of kind "question" only. */
export const ResolutionState = ["open", "exploring", "resolved"] as const;
export type ResolutionState = (typeof ResolutionState)[number];

// Events.

export const ExtractedMemoryEventType = ["event", "decision", "action", "state_change"] as const;
export type ExtractedMemoryEventType = (typeof ExtractedMemoryEventType)[number];

/** "relation_change" events come from relation versioning. */
export const MemoryEventType = [...ExtractedMemoryEventType, "relation_change"] as const;
export type MemoryEventType = (typeof MemoryEventType)[number];

/** Of events of type "action" only. */
export const ActionStatus = ["pending", "in_progress", "done", "cancelled"] as const;
export type ActionStatus = (typeof ActionStatus)[number];

// Sensitivity and use in answers.

/** Secret credentials are no category: a pattern rule catches them. */
export const SensitiveCategory = ["identity", "account", "health", "intimate", "location"] as const;
export type SensitiveCategory = (typeof SensitiveCategory)[number];

/** The model's tag of a long-term signal; it never decides whether an asset is stored. */
export const DirectSignal = [
  "explicit_remember",
  "decision_action",
  "reusable_knowledge",
  "cognition_update",
] as const;
export type DirectSignal = (typeof DirectSignal)[number];

/** From loosest to tightest; writers may only tighten. */
export const CallPolicy = ["normal", "soft_only", "restricted"] as const;
export type CallPolicy = (typeof CallPolicy)[number];

// Dictionary.

export const DictionaryEntryType = ["term", "alias", "abbr"] as const;
export type DictionaryEntryType = (typeof DictionaryEntryType)[number];

export const DictionaryReferentKind = ["person", "org", "project", "concept", "unknown"] as const;
export type DictionaryReferentKind = (typeof DictionaryReferentKind)[number];

/** What models are told wherever they fill in a referent kind. */
export const REFERENT_KIND_DESCRIPTION =
  "这个词在上下文里所指事物的类别。先只看它在原文中的语境定类别，再去看候选目标；对某人的称呼，即使原文没有给出姓名，也是 person；连类别都无法判断时才填 unknown。";
