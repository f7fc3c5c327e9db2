import type { RunId } from "#harness";
import { messages } from "#language";
import type { ProviderOpenContext } from "#sessions";
import { deriveEntries } from "../context/derive-entries.ts";
import { estimateEntries, estimateTextTokens } from "./estimate.ts";
import { compactionNotes } from "./notes.ts";
import { planCompaction, type CompactionTrigger } from "./plan.ts";
import { summarize, type Summarizer } from "./summarize.ts";

/**
 * Shortens a session's context, and answers whether it changed. The log loses nothing: it gains an
 * event that tells later turns what to trim and where the summary ends. A manual compaction that
 * fails throws its note.
 */
export async function compactIfNeeded(
  trigger: CompactionTrigger,
  runId: RunId | null,
  session: Pick<ProviderOpenContext, "sink" | "events">,
  summarizer: Summarizer,
): Promise<boolean> {
  const { sink } = session;
  const { model, prompt } = summarizer;
  const isManual = trigger === "manual";
  const entries = await deriveEntries(session.events(), model);
  const plan = planCompaction(session.events(), entries, model, trigger);
  if (!plan && !isManual) return false;

  const notes = messages(compactionNotes);
  const preTokens = plan?.preTokens ?? null;
  const ended = { type: "compaction/completed", runId, preTokens } as const;
  sink.emit({ type: "compaction/started", runId, trigger: isManual ? "manual" : "auto" });
  if (!plan) {
    sink.emit({ ...ended, postTokens: null, note: notes.tooSmall });
    return false;
  }

  const { prunedCallIds } = plan;
  const promptLength = (prompt.systemPrompt + JSON.stringify(prompt.tools ?? [])).length;
  const retainedTokens = estimateTextTokens(promptLength) + estimateEntries(plan.retained);
  if (!plan.summarize) {
    const note = notes.pruned(prunedCallIds.length);
    sink.emit({ ...ended, postTokens: retainedTokens, note, prunedCallIds });
    return true;
  }

  const { entries: prefix, retainedFromSeq, splitTurn } = plan.summarize;
  const outcome = await summarize(summarizer, prefix, splitTurn);
  if ("note" in outcome) {
    sink.emit({ ...ended, postTokens: null, note: outcome.note });
    if (isManual) throw new Error(outcome.note);
    return false;
  }
  const { summary } = outcome;
  const postTokens = estimateTextTokens(summary.length) + retainedTokens;
  sink.emit({ ...ended, postTokens, note: null, summary, retainedFromSeq, prunedCallIds });
  return true;
}
