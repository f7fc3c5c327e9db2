import type { DictionaryCard } from "#api";
import { queryClient, queryKeys, type SourceStatuses } from "#window/lib";
import { reviewQuery } from "./queries.ts";

interface RecordQuestions {
  pendingDictionaryCount: number;
  dictionary: DictionaryCard[];
}

/** Shows a word as answered everywhere before the host has heard of it; the next read corrects that. */
export function settleLocally(entryId: string, status: "confirmed" | "rejected"): void {
  const isAnswered = (card: DictionaryCard) => card.entryId === entryId;

  function settled<Item extends RecordQuestions>(record: Item): Item {
    const open = record.dictionary.filter((card) => isAnswered(card) && card.status === "pending");
    return {
      ...record,
      pendingDictionaryCount: Math.max(0, record.pendingDictionaryCount - open.length),
      dictionary: record.dictionary.map((card) => (isAnswered(card) ? { ...card, status } : card)),
    };
  }

  queryClient.setQueriesData<SourceStatuses>(
    { queryKey: [...queryKeys.sourcesRoot(), "status"] },
    (statuses) => statuses && { ...statuses, items: statuses.items.map(settled) },
  );
  queryClient.setQueriesData<RecordQuestions>(
    { queryKey: [...queryKeys.sourcesRoot(), "detail"] },
    (detail) => detail && settled(detail),
  );
  queryClient.setQueryData(reviewQuery("pending").queryKey, (list) => {
    if (!list) return list;
    const items = list.items.filter((card) => !isAnswered(card));
    return { ...list, items, total: Math.max(0, list.total - (list.items.length - items.length)) };
  });
}
