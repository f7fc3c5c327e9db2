import type { ReviewQuery } from "#dictionary";
import type { SourceQuery } from "#store";
import type { Questions } from "#threads";
import { deletionImpact } from "./deletion-impact.ts";
import { confirmedWords, dictionaryQuestions } from "./dictionary-cards.ts";

/**
 * Answered in a thread: a word may stand in a million chunks, records support thousands of memories, and
 * questions about words pile up when nobody answers them.
 */
export const questions = {
  deletionImpact,
  matching: ({ sources }, { text, page }: { text: string; page: SourceQuery }) => {
    const { sourceIds, isPartial } = sources.matching(text);
    return { ...sources.page({ ...page, sourceIds }), isPartial };
  },
  confirmedWords,
  openWords: (store, query: ReviewQuery) => dictionaryQuestions(store, query),
  openWordsByRecord: (store) => store.dictionary.countPendingBySources(),
} satisfies Questions;
