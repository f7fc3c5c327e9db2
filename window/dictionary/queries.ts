import { keepPreviousData, queryOptions, useQuery } from "@tanstack/react-query";
import { routes } from "#api";
import { api, queryKeys } from "#window/lib";

export type ReviewState = "pending" | "skipped";

const FRESH_MS = 10_000;

export function reviewQuery(state: ReviewState, sourceId?: string) {
  const keyOf = state === "pending" ? queryKeys.dictionaryPending : queryKeys.dictionarySkipped;
  return queryOptions({
    queryKey: keyOf(sourceId),
    queryFn: ({ signal }) =>
      api(routes.dictionary.listPending, { query: { limit: 100, state, sourceId }, signal }),
    staleTime: FRESH_MS,
  });
}

/** The newest hundred words that wait or were skipped, in the library or in one record. */
export function useDictionaryReview(
  state: ReviewState = "pending",
  sourceId?: string,
  enabled = true,
) {
  return useQuery({ ...reviewQuery(state, sourceId), enabled });
}

/** How many words wait, each counted once however many records hold it. */
export function usePendingDictionaryTotal(enabled = true, sourceId?: string) {
  return useQuery({ ...reviewQuery("pending", sourceId), enabled, select: ({ total }) => total });
}

/** The newest two hundred explained words that hold the text; until they are there, those found before. */
export function useConfirmedDictionary(q: string) {
  return useQuery({
    queryKey: queryKeys.dictionaryConfirmed(q),
    queryFn: ({ signal }) =>
      api(routes.dictionary.listConfirmed, { query: { limit: 200, ...(q && { q }) }, signal }),
    placeholderData: keepPreviousData,
    staleTime: FRESH_MS,
  });
}
