import type { ItemId, RunState, SessionEvent, SessionHeader, SessionStats } from "#harness";
import { initialRun, runAfter } from "./run-fold.ts";
import { initialStats, statsAfter } from "./stats-fold.ts";
import { applyToTranscript } from "./transcript-fold.ts";
import { Transcript, type ItemChange } from "./transcript.ts";

/** Everything shown of a session, computed from its log alone. */
export interface SessionView {
  readonly transcript: Transcript;
  run: RunState;
  stats: SessionStats;
}

/** What one event changed in the view of its session. */
export interface ViewChanges {
  items: ItemChange[];
  removed: ItemId[];
  run: boolean;
  stats: boolean;
}

/** The view of an empty log. */
export const emptyView = (header: SessionHeader): SessionView => ({
  transcript: new Transcript(header.provider),
  run: initialRun,
  stats: initialStats,
});

/** Brings the view to where it stands after the next event of the log. */
export function fold(view: SessionView, event: SessionEvent): ViewChanges {
  const { run, stats } = view;
  applyToTranscript(view.transcript, event);
  view.run = runAfter(run, event);
  view.stats = statsAfter(stats, event);
  const { changed: items, removed } = view.transcript.takeChanges();
  return { items, removed, run: view.run !== run, stats: view.stats !== stats };
}
