import {
  DictionaryEntryType,
  DictionaryReferentKind,
  REFERENT_KIND_DESCRIPTION,
} from "#vocabulary";
import { z } from "zod";
import { DictionaryCandidate } from "./asset-result.ts";

/** What becomes of one proposed term once all files of a batch are read. */
export const DictionaryDecision = z.object({
  term: z.string().min(1),
  /** Models must give it. */
  referentKind: z.enum(DictionaryReferentKind).describe(REFERENT_KIND_DESCRIPTION).optional(),
  action: z.enum(["drop", "keep", "merge"]),
  reason: z.string().default(""),
  targetRef: z.string().optional(),
  scopeDomain: z.string().optional(),
  aliases: z.array(z.string()).default([]),
  entryType: z.enum(DictionaryEntryType).optional(),
  /** Absent: the candidates of the term's proposals stand. Empty: there is no reliable one. */
  candidates: z.array(DictionaryCandidate).optional(),
  /** The main term that a merged one goes into. */
  into: z.string().optional(),
});
export type DictionaryDecision = z.infer<typeof DictionaryDecision>;

export const TagDecision = z.object({
  tag: z.string().min(1),
  action: z.enum(["keep", "rename", "merge"]),
  into: z.string().optional(),
  reason: z.string().default(""),
});
export type TagDecision = z.infer<typeof TagDecision>;

/** What one model call decides about the words and tags of a whole batch. */
export const IngestConsolidation = z.object({
  schema_version: z.literal("ingest_consolidation_v1").default("ingest_consolidation_v1"),
  decisions: z.array(DictionaryDecision).default([]),
  /** A tag that is not mentioned stays as it is. */
  tags: z.array(TagDecision).default([]),
});
export type IngestConsolidation = z.infer<typeof IngestConsolidation>;
