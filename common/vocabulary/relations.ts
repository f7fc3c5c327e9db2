/** Relations that extraction may produce, read in active voice from an edge's start to its end. */
export const EXTRACTED_RELATIONS = [
  "derived_from",
  "evidence_for",
  "continues_as",
  "completed_by",
  "belongs_to_episode",
  "after",
  "supports",
  "contradicts",
  "updates",
  "supersedes",
  "causes",
  "prompted",
  "adopted_from",
  "used_in_decision",
  "belongs_to_project",
  "about_person",
  "participated_in",
  "assigned_to",
  "is_a",
  "part_of",
  "contains",
  "related_to",
] as const;
/** @alias */
export const ExtractedRelation = EXTRACTED_RELATIONS;
export type ExtractedRelation = (typeof EXTRACTED_RELATIONS)[number];

/** Relations that only the dictionary and the topic hierarchy write. */
export const SUBSYSTEM_RELATIONS = [
  "alias_of",
  "means_in_scope",
  "belongs_to_domain",
  "member_of_cluster",
] as const;

export const Relation = [...EXTRACTED_RELATIONS, ...SUBSYSTEM_RELATIONS] as const;
export type Relation = (typeof Relation)[number];
