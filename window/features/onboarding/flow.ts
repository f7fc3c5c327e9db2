import type { Purpose } from "#api";
import type { FirstMemoryDraft } from "./first-memory.ts";

export const STEPS = [
  "welcome",
  "purpose",
  "privacy",
  "first-memory",
  "dictionary",
  "model",
] as const;
export type Step = (typeof STEPS)[number];

export const LAST = STEPS.length - 1;
/** Where a skip leads; it follows the steps and is none of them. */
export const DONE_PAGE = STEPS.length;

/** The welcome has no number. */
export const stepLabel = (step: Exclude<Step, "welcome">): string =>
  `STEP ${STEPS.indexOf(step)} / ${LAST}`;

export interface Flow {
  page: number;
  /** The farthest step that the user has reached. */
  visited: number;
  /** Of the last move: 1 forward, -1 back. */
  direction: 1 | -1;
  /** The number of moves; a page that is shown again begins afresh. */
  moves: number;
  skipped: boolean;
  purpose: Purpose | null;
  /** The agent of new chats. */
  choice: string;
  draft: FirstMemoryDraft | null;
}

export const START: Flow = {
  page: 0,
  visited: 0,
  direction: 1,
  moves: 0,
  skipped: false,
  purpose: null,
  choice: "kestrilon",
  draft: null,
};

export const go = (flow: Flow, page: number): Flow => ({
  ...flow,
  page,
  visited: page < DONE_PAGE ? Math.max(flow.visited, page) : flow.visited,
  direction: page > flow.page ? 1 : -1,
  moves: flow.moves + 1,
});

export const skip = (flow: Flow): Flow => ({ ...go(flow, DONE_PAGE), skipped: true, draft: null });

export const restart = ({ moves }: Flow): Flow => ({ ...START, direction: -1, moves: moves + 1 });

export const canJumpTo = (target: number, { page, visited }: Flow): boolean =>
  target !== page && target <= visited;
