import { z } from "zod";

/** One memory that a tool call read. */
export const MemoryRef = z.object({
  type: z.enum(["node", "chunk", "event"]),
  id: z.string(),
  sourceId: z.string().nullable().default(null),
  chunkId: z.string().nullable().default(null),
  evidenceId: z.string().nullable().default(null),
  contentVersion: z.int().nullable().default(null),
});
export type MemoryRef = z.infer<typeof MemoryRef>;

/** Everything one tool call read, at one revision of one library. */
export const MemoryRefs = z.object({
  libraryId: z.string(),
  revision: z.int(),
  refs: z.array(MemoryRef),
});
export type MemoryRefs = z.infer<typeof MemoryRefs>;
