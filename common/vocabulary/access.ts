/** What a recall is for. */
export const RecallPurpose = ["background", "user_view", "source_lookup", "history"] as const;
export type RecallPurpose = (typeof RecallPurpose)[number];

/** Where text saved by a model comes from: found once, several times or never among the user's messages. */
export const MemoryOrigin = ["user_sent", "user_sent_ambiguous", "model_authored"] as const;
export type MemoryOrigin = (typeof MemoryOrigin)[number];

/** Access scopes of the memory tools. */
export const MemoryScope = ["memory.read", "memory.write", "memory.manage"] as const;
export type MemoryScope = (typeof MemoryScope)[number];

export const MemoryOperation = [
  "delete",
  "rescope",
  "bind_identity",
  "correct",
  "reclassify",
  "restrict",
] as const;
export type MemoryOperation = (typeof MemoryOperation)[number];

/** Operations that models are not offered. */
export const DISABLED_OPERATIONS = ["delete"] as const satisfies readonly MemoryOperation[];
