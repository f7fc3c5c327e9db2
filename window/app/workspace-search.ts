import { z } from "zod";

/**
 * What the workspace shows, kept in the address: everything that going back returns to. A view that
 * doesn't exist shows the graph; any other wrong value is refused.
 */
export const workspaceSearchSchema = z.object({
  view: z.enum(["graph", "memory", "relations"]).default("graph").catch("graph"),
  side: z.enum(["chat", "record"]).default("chat"),
  /** The open record, and the piece of evidence in it: "chunk" or "chunk@start-end". */
  source: z.string().optional(),
  hit: z.string().optional(),
  activity: z.boolean().optional(),
  /** Limits the review to one record. */
  reviewSource: z.string().optional(),
  zoom: z.enum(["year", "month", "week", "day"]).default("year"),
  node: z.string().optional(),
  event: z.string().optional(),
  review: z.boolean().optional(),
  /** The open chat. */
  agent: z.string().optional(),
  /** The file in front, as "source:", "att:", "out:" or "outdiff:" and what follows. */
  file: z.string().optional(),
  fileHit: z.string().optional(),
  fileTabs: z
    .array(z.object({ file: z.string(), hit: z.string().optional() }))
    .optional()
    .catch(undefined),
  /** The record in the image viewer. */
  image: z.string().optional(),
});
export type WorkspaceSearch = z.infer<typeof workspaceSearchSchema>;
