// Each change tells its own failure: the row that asked may be gone by then.
import { routes, type DictionaryCard } from "#api";
import { api, i18n, queryClient, queryKeys } from "#window/lib";
import { toast, useChange } from "#window/ui";
import { waitingRecords, type DictionaryAnswer } from "./cards.ts";
import { settleLocally } from "./settle-locally.ts";

const { answer, remove, restore, skip } = routes.dictionary;

const refresh = (queryKey: readonly unknown[]) => queryClient.invalidateQueries({ queryKey });

/** Resolves once the lists on the screen are current. A record's text holds no questions. */
async function refreshQuestions(): Promise<void> {
  await Promise.all([
    refresh(queryKeys.dictionaryPending()),
    refresh(queryKeys.dictionarySkipped()),
    queryClient.invalidateQueries({
      queryKey: queryKeys.sourcesRoot(),
      predicate: ({ queryKey }) => queryKey[1] !== "body",
    }),
  ]);
}

export function useAnswerDictionary() {
  return useChange(async ({ entryId, ...body }: DictionaryAnswer) => {
    settleLocally(entryId, body.choice === "reject" ? "rejected" : "confirmed");
    try {
      await api(answer, { params: { entryId }, body });
    } finally {
      // After a failure, this brings the question back.
      void refreshQuestions();
      void refresh(queryKeys.dictionaryConfirmed());
    }
  });
}

interface SourceDecision {
  entryId: string;
  sourceId: string;
  operation: "skip" | "restore";
}

/** Skips or restores a word in one record; in others it stays as it is. */
export function useDictionarySourceDecision() {
  return useChange(async ({ entryId, sourceId, operation }: SourceDecision) => {
    const request = { params: { entryId }, body: { sourceId } };
    await (operation === "skip" ? api(skip, request) : api(restore, request));
    const told = operation === "skip" ? "sourceSkipped" : "sourceRestored";
    toast(i18n.t(`dictionary:dictionary.${told}`), "success");
    await refreshQuestions();
  });
}

/** Skips words in every record in which they wait, and tells how many words that were. */
export function useSkipDictionaryCards() {
  return useChange(async (cards: readonly DictionaryCard[]) => {
    const waiting = cards.filter((card) => waitingRecords(card).length > 0);
    try {
      for (const card of waiting)
        for (const { sourceId } of waitingRecords(card))
          await api(skip, { params: { entryId: card.entryId }, body: { sourceId } });
      const count = waiting.length;
      if (count > 0) toast(i18n.t("dictionary:dictionary.entriesSkipped", { count }), "success");
      return count;
    } finally {
      await refreshQuestions();
    }
  });
}

export function useRemoveDictionary() {
  return useChange(async (entryId: string) => {
    await api(remove, { params: { entryId } });
    await Promise.all([
      refresh(queryKeys.dictionaryConfirmed()),
      refresh(queryKeys.dictionaryPending()),
    ]);
  });
}
