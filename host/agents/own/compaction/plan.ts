import type { CallId, SessionEvent } from "#harness";
import type { Model } from "#models";
import { asRequest, requestOf, type ContextEntry } from "../context/derive-entries.ts";
import { PRUNE_LIMIT, pruneText } from "../context/rendering.ts";
import { estimateContextTokens, estimateEntries, estimateMessageTokens } from "./estimate.ts";

/** The share of the model's window at which a turn compacts first. */
const COMPACTION_THRESHOLD_RATIO = 0.8;
/** The share of the window that stays word for word at the end of the context. */
const COMPACTION_RETAIN_RATIO = 0.16;
/** The share of the window below which a prefix is not worth a model call. */
const PREFIX_MINIMUM_RATIO = 0.05;

/** Before a turn, after the vendor refused a call as too long, or at the user's word. */
export type CompactionTrigger = "pressure" | "overflow" | "manual";

export interface CompactionPlan {
  preTokens: number;
  prunedCallIds: CallId[];
  /** The entries that stay in the context, with the pruned outputs trimmed. */
  retained: ContextEntry[];
  /** Null when pruning is all that is done. */
  summarize: { entries: ContextEntry[]; retainedFromSeq: number; splitTurn: boolean } | null;
}

type Windowed = Pick<Model, "contextWindow">;

/** A model whose window is unknown is compacted only once its vendor refuses a call. */
export const thresholdTokens = ({ contextWindow }: Windowed): number =>
  contextWindow > 0 ? Math.floor(contextWindow * COMPACTION_THRESHOLD_RATIO) : Infinity;

/** The index of the first entry that stays word for word; -1 when the context can't be cut. */
export function findCut(entries: readonly ContextEntry[], retainTokens: number): number {
  const lastReply = entries.findLastIndex(({ kind }) => kind === "assistant");
  // Results that the model has not answered yet stay, and so does the reply that asked for them.
  const hasUnanswered = entries.slice(lastReply + 1).some(({ kind }) => kind === "toolResult");
  const limit = hasUnanswered ? lastReply : entries.length - 1;
  const isCandidate = ({ kind }: ContextEntry, index: number) =>
    index > 0 && index <= limit && (kind === "user" || kind === "assistant");

  let tokens = 0;
  const reached = entries.findLastIndex(
    ({ message }) => (tokens += estimateMessageTokens(message)) >= retainTokens,
  );
  const first = entries.findIndex((entry, index) => index >= reached && isCandidate(entry, index));
  return reached >= 0 && first >= 0 ? first : entries.findLastIndex(isCandidate);
}

/** What to trim and what to summarise; null when nothing is to be done. */
export function planCompaction(
  events: readonly SessionEvent[],
  entries: readonly ContextEntry[],
  model: Windowed,
  trigger: CompactionTrigger,
): CompactionPlan | null {
  const share = (ratio: number) => Math.floor(model.contextWindow * ratio);
  const threshold = thresholdTokens(model);
  const preTokens = estimateContextTokens(events, entries);
  if (trigger === "pressure" && preTokens < threshold) return null;

  const cut = findCut(entries, trigger === "overflow" ? 0 : share(COMPACTION_RETAIN_RATIO));
  const firstRetained = entries[cut];
  const request = firstRetained && requestOf(events, firstRetained.seq);
  /** What stays when everything before the cut is summarised. */
  const retainedOf = (view: readonly ContextEntry[]) =>
    view.flatMap((entry, index) => {
      if (index >= cut) return entry;
      return entry.seq === request?.seq ? asRequest(entry, model) : [];
    });

  const prunableEnd = trigger === "overflow" ? entries.length : cut;
  let view = entries.map((entry, index) => (index < prunableEnd ? pruned(entry) : entry));
  // No summary of the older entries would free enough: tool results after the cut are trimmed too, oldest first.
  if (estimateEntries(retainedOf(view)) >= threshold) view = prunedTo(threshold, view);
  const prunedCallIds = view.flatMap((entry, index) =>
    entry !== entries[index] && entry.callId ? [entry.callId] : [],
  );
  const pruningOnly =
    prunedCallIds.length > 0 ? { preTokens, prunedCallIds, retained: view, summarize: null } : null;
  if (!firstRetained) return pruningOnly;

  const retained = retainedOf(view);
  const size = estimateEntries(view);
  const freed = size - estimateEntries(retained);
  if (freed === 0) return pruningOnly;
  if (trigger === "pressure") {
    if (pruningOnly && size < threshold) return pruningOnly;
    if (freed < share(PREFIX_MINIMUM_RATIO)) return pruningOnly;
  }
  return {
    preTokens,
    prunedCallIds,
    retained,
    summarize: {
      entries: view.slice(0, cut),
      retainedFromSeq: firstRetained.seq,
      splitTurn: firstRetained.kind === "assistant",
    },
  };
}

/** Trims results from the oldest on, until all entries together are below a size. */
function prunedTo(tokens: number, entries: readonly ContextEntry[]): ContextEntry[] {
  let size = estimateEntries(entries);
  return entries.map((entry) => {
    if (size < tokens) return entry;
    const shorter = pruned(entry);
    size -= estimateMessageTokens(entry.message) - estimateMessageTokens(shorter.message);
    return shorter;
  });
}

/** A long tool output without its middle; every other entry is returned as it is. */
function pruned(entry: ContextEntry): ContextEntry {
  const { message } = entry;
  if (message.role !== "toolResult") return entry;
  const text = message.content.map((part) => (part.type === "text" ? part.text : "")).join("");
  if (text.length <= PRUNE_LIMIT) return entry;
  return { ...entry, message: { ...message, content: [{ type: "text", text: pruneText(text) }] } };
}
