import type { DiscoveryItem } from "#api";
import { nowIso, type SqliteStoreImpl } from "#store";
import { hash } from "../hash.ts";
import { DAY } from "../hierarchy/rules.ts";
import { gateContext } from "../read-context.ts";
import { isFilled, isRuledOut, participants, valid } from "./gates.ts";
import { proposeDiscovery, type AnswerContext } from "./propose.ts";
import { digestOf, entriesUnder, STAGED, type DiscoveryInput } from "./records.ts";

type Run = { sessionId: string; runId: string };
type StagedProposal = Run & { input: DiscoveryInput; createdAt: string };

/** The most pairs that one answer may propose. */
const MOST_PAIRS = 20;

function runKey({ sessionId, runId }: Run) {
  return `${STAGED}${hash([sessionId, runId])}:` as const;
}

/** Keeps a proposal until the answer of its run is there. Nothing reaches the graph yet. */
export function stageDiscovery(
  store: SqliteStoreImpl,
  input: DiscoveryInput,
  { sessionId, runId }: Run,
): { staged: boolean } {
  const isOpen =
    isFilled(sessionId) &&
    isFilled(runId) &&
    valid(input) &&
    participants(gateContext(store), input) !== null &&
    !isRuledOut(store, input);
  if (!isOpen) return { staged: false };

  const prefix = runKey({ sessionId, runId });
  const key = `${prefix}${digestOf(input)}` as const;
  return store.transaction(() => {
    const ofRun = store.settings.withPrefix(prefix);
    if (!ofRun.has(key) && ofRun.size >= MOST_PAIRS) return { staged: false };
    // A run that the program's end cut off never settles its proposals.
    for (const [old, { createdAt }] of entriesUnder<StagedProposal>(store, STAGED)) {
      if (Date.now() - Date.parse(createdAt) > DAY) store.settings.delete(old);
    }
    store.settings.set(key, { input, sessionId, runId, createdAt: nowIso() });
    return { staged: true };
  });
}

/** Drops the proposals of a run that gave no answer; returns how many there were. */
export function discardDiscoveryAnswer(store: SqliteStoreImpl, run: Run): number {
  const staged = store.settings.withPrefix(runKey(run));
  for (const key of staged.keys()) store.settings.delete(key);
  return staged.size;
}

/** Holds the proposals of a run against its answer; returns those that are links now. */
export function completeDiscoveryAnswer(
  store: SqliteStoreImpl,
  answer: AnswerContext,
): DiscoveryItem[] {
  return entriesUnder<StagedProposal>(store, runKey(answer)).flatMap(([key, { input }]) => {
    store.settings.delete(key);
    return proposeDiscovery(store, input, answer) ?? [];
  });
}
