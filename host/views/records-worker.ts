import type { Questions } from "#threads";
import { deletionImpact } from "./deletion-impact.ts";

/** Answered beside the host: a word may stand in a million chunks, and records support thousands of memories. */
export const questions = {
  deletionImpact,
  matching: (store, text: string) => [...store.sources.matchSourceIds(text)],
} satisfies Questions;
