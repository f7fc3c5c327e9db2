import { createSkillLoader, inUsersLanguage, type AgentEngine } from "#engine";
import { DictionaryDecision, IngestConsolidation } from "#model-results";
import type { SqliteStoreImpl } from "#store";
import { z } from "zod";
import { readBatch } from "./batch.ts";
import { consolidationPrompt } from "./prompt.ts";
import { applyTagDecisions } from "./tag-decisions.ts";
import { applyTermDecisions } from "./term-decisions.ts";

/** Further words of a job stay as they are. */
const MAX_GROUPS = 80;
const OUTPUT_LIMIT = 4000;

const ModelIngestConsolidation = IngestConsolidation.extend({
  decisions: z.array(DictionaryDecision.required({ referentKind: true })).default([]),
});

export type ConsolidationOutcome = {
  /** Words and tags that the job's records brought. */
  terms: number;
  tags: number;
  dropped: number;
  merged: number;
  kept: number;
  tagsRenamed: number;
  tagsMerged: number;
};

/**
 * Puts the words and tags of a whole job in order, so that the user is asked once about each word. Null
 * when there are none. A failed call throws and has changed nothing.
 */
export async function consolidateJob(
  store: SqliteStoreImpl,
  sourceIds: readonly string[],
  deps: { getEngine: () => AgentEngine | Promise<AgentEngine> },
  signal?: AbortSignal,
): Promise<ConsolidationOutcome | null> {
  const batch = readBatch(store, sourceIds);
  const { groups, tags } = batch;
  if (groups.length === 0 && tags.length === 0) return null;

  const shown = groups.slice(0, MAX_GROUPS);
  const engine = await deps.getEngine();
  const { object } = await engine.generateObject({
    system: inUsersLanguage(createSkillLoader().systemFor("consolidate")),
    messages: [{ role: "user", content: consolidationPrompt(store, { ...batch, groups: shown }) }],
    schema: ModelIngestConsolidation,
    maxOutputTokens: OUTPUT_LIMIT,
    signal,
  });
  return store.transaction(() => ({
    terms: groups.length,
    tags: tags.length,
    ...applyTagDecisions(store, tags, object.tags),
    ...applyTermDecisions(store, shown, object.decisions),
  }));
}
