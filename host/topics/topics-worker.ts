/*
 * Answers, on the topics' own thread, what the rest of the program asks about a library's topics.
 * `preview` and `shownTopicIds` stand alone; the others share one cycle, which `beginCycle` keeps
 * under the store and `endCycle` drops. `beginTier` must come before the questions on vectors,
 * plan, topics and candidates, as they read the tier it left there; `fingerprint`, `evaluations`
 * and `merges` need only the survey.
 */
import type { SqliteStoreImpl } from "#store";
import type { Questions } from "#threads";
import { Survey } from "./clustering/survey.ts";
import { INPUT_CHANGED, TierWork } from "./clustering/tier-work.ts";
import { evaluateEdgeKeptTopics } from "./hierarchy/evaluate.ts";
import { HierarchyRead } from "./hierarchy/hierarchy-read.ts";
import { inspectHierarchyMerges } from "./hierarchy/merge-suggestions.ts";
import type { Rules, Tier } from "./hierarchy/rules.ts";
import { shownTopics } from "./hierarchy/view.ts";
import { outlineMembers } from "./semantic-members.ts";

/** What the thread keeps between the questions of a cycle. A library has one cycle at a time. */
type Cycle = { runId: string; survey: Survey; tier?: TierWork };

const cycles = new WeakMap<SqliteStoreImpl, Cycle>();

/** A thread that was ended in the middle of a cycle has lost it. */
function cycleOf(store: SqliteStoreImpl, runId: string): Cycle {
  const cycle = cycles.get(store);
  // Also fails when a later `beginCycle` has put another run in its place. The background job
  // compares error messages with this constant to tell changed input from a real failure.
  if (cycle?.runId !== runId) throw new Error(INPUT_CHANGED);
  return cycle;
}

export const questions = {
  preview: (store, rules: Rules) => new Survey(store, rules).preview(),
  shownTopicIds: (store, rules: Rules) =>
    shownTopics(new HierarchyRead(store, rules, outlineMembers)).map(({ nodeId }) => nodeId),

  beginCycle(store, runId: string, rules: Rules) {
    const survey = new Survey(store, rules);
    cycles.set(store, { runId, survey });
    return survey.preview();
  },
  beginTier(store, runId: string, tier: Tier) {
    const cycle = cycleOf(store, runId);
    // Replaces the tier before it, so everything about one tier must be asked before the next
    // begins.
    const { belowFloor, members, missingCount } = (cycle.tier = new TierWork(cycle.survey, tier));
    return { belowFloor, memberCount: members.length, missingCount };
  },
  missingVectors: (store, runId: string, from: number) => cycleOf(store, runId).tier!.missing(from),
  planTier: (store, runId: string) => cycleOf(store, runId).tier!.plan(),
  plannedTopic: (store, runId: string, step: number) => cycleOf(store, runId).tier!.topic(step),
  candidates: (store, runId: string, written: string[]) =>
    cycleOf(store, runId).tier!.candidates(written),
  fingerprint: (store, runId: string) => cycleOf(store, runId).survey.fingerprint(),
  evaluations: (store, runId: string) => evaluateEdgeKeptTopics(cycleOf(store, runId).survey.read),
  merges: (store, runId: string) => inspectHierarchyMerges(cycleOf(store, runId).survey.read),
  endCycle(store, runId: string) {
    // An older run that ends late must not drop the cycle a newer one has begun.
    if (cycles.get(store)?.runId === runId) cycles.delete(store);
  },
} satisfies Questions;
