export type TagOrigin = "ai" | "user";

export type TagRecord = { tagId: string; name: string; color: string | null; createdAt: string };

/** A tag with the number of its links; `heat` adds up how often its nodes were in contact. */
export type TagUsage = TagRecord & { nodeCount: number; sourceCount: number; heat: number };
