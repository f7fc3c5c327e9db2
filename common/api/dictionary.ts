import { z } from "zod";
import { DictionaryEntryType, DictionaryStatus } from "#vocabulary";
import { defineRoute, Ok, queryInt } from "./route.ts";

/** A record in which a word was proposed, and whether the question still stands there. */
export const DictionarySource = z.object({
  sourceId: z.string(),
  title: z.string(),
  status: z.enum(["pending", "skipped"]),
});
export type DictionarySource = z.infer<typeof DictionarySource>;

/** What a word may mean. */
export const DictionaryCandidate = z.object({
  /** Null for a meaning that no node of the library stands for. */
  nodeId: z.string().nullable(),
  name: z.string(),
  /** For people only, in the reader's language. */
  hint: z.string(),
  /** Where the candidate comes from; absent for what a confirmed word means now. */
  kind: z.enum(["model", "library", "related", "voice"]).optional(),
  /** Present when the node is a person. */
  isPerson: z.literal(true).optional(),
  /** The records that proposed this meaning. */
  sources: z.array(z.object({ sourceId: z.string(), title: z.string() })).default([]),
});
export type DictionaryCandidate = z.infer<typeof DictionaryCandidate>;

/** One word with its possible meanings, the most likely first. */
export const DictionaryCard = z.object({
  cardKind: z.literal("dictionary"),
  /** The earliest entry of the word; decisions reach its siblings too. */
  entryId: z.string(),
  term: z.string(),
  entryType: z.enum(DictionaryEntryType),
  /** Where the meaning holds; empty for everywhere. */
  scopeDomain: z.string(),
  exampleSpan: z.string(),
  /** Other spellings that were merged into this entry. */
  aliases: z.array(z.string()).default([]),
  candidates: z.array(DictionaryCandidate),
  status: z.enum([...DictionaryStatus, "skipped"]).default("pending"),
  sources: z.array(DictionarySource).default([]),
  /** The record to open from the card. */
  sourceId: z.string().nullable().default(null),
  createdAt: z.string().nullable().default(null),
});
export type DictionaryCard = z.infer<typeof DictionaryCard>;

const InRecord = z.object({ sourceId: z.string().min(1) });

export const dictionaryRoutes = {
  listPending: defineRoute({
    method: "GET",
    path: "/api/dictionary/pending",
    query: z.object({
      limit: queryInt(1, 100).default(30),
      sourceId: z.string().optional(),
      state: z.enum(["pending", "skipped", "all"]).default("pending"),
    }),
    response: z.object({
      items: z.array(DictionaryCard),
      /** Cards that match the query, whatever its limit. */
      total: z.int().min(0).default(0),
      /** The words that wait for the user; some may be counted as skipped too. */
      pendingTotal: z.int().min(0).default(0),
      skippedTotal: z.int().min(0).default(0),
    }),
  }),
  skip: defineRoute({
    method: "POST",
    path: "/api/dictionary/:entryId/skip",
    body: InRecord,
    response: Ok,
  }),
  restore: defineRoute({
    method: "POST",
    path: "/api/dictionary/:entryId/restore",
    body: InRecord,
    response: Ok,
  }),
  listConfirmed: defineRoute({
    method: "GET",
    path: "/api/dictionary/confirmed",
    query: z.object({
      limit: queryInt(1, 500).default(200),
      /** Only words whose spelling or meaning contains this. */
      q: z.string().optional(),
    }),
    /** `total` counts all that match, whatever the limit. */
    response: z.object({ items: z.array(DictionaryCard), total: z.int().min(0) }),
  }),
  answer: defineRoute({
    method: "POST",
    path: "/api/dictionary/:entryId/answer",
    body: z.object({
      /** A node's id, "reject", or a name in the user's words. */
      choice: z.string(),
      /** Goes before `choice`, unless that is "reject". */
      targetNodeId: z.string().optional(),
    }),
    response: Ok,
  }),
  remove: defineRoute({ method: "DELETE", path: "/api/dictionary/:entryId", response: Ok }),
};
