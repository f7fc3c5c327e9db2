import { infiniteQueryOptions, useInfiniteQuery } from "@tanstack/react-query";
import { routes, type SourceKind, type SourceListItem } from "#api";
import { shorten } from "#text";
import { api, queryKeys } from "#window/lib";

export const SOURCE_KINDS = ["all", "audio", "file", "conversation", "api", "image"] as const;
export type SourceKindFilter = SourceKind | "all";

/** A refresh asks for every loaded page again, so a list that is scrolled far takes larger ones. */
const pageSize = (index: number) => (index < 3 ? 30 : 200);

/** The text travels in the request's address, and the host refuses one that is very long. */
const LONGEST_SEARCH = 1000;

const allLoaded = ({ pages }: { pages: { items: SourceListItem[] }[] }) =>
  pages.flatMap(({ items }) => items);

/** The library's records of a kind that hold a text, newest first, page by page. */
export function sourcesQuery(kind: SourceKindFilter, text: string) {
  const q = shorten(text.trim(), LONGEST_SEARCH);
  return infiniteQueryOptions({
    queryKey: queryKeys.sources({ kind, q }),
    queryFn: ({ pageParam: { index, before }, signal }) => {
      const query = { limit: pageSize(index), before, kind: kind === "all" ? undefined : kind, q };
      return api(routes.sources.list, { query, signal });
    },
    initialPageParam: { index: 0, before: undefined as string | undefined },
    getNextPageParam: ({ nextCursor: before }, { length: index }) =>
      before ? { index, before } : undefined,
  });
}

/** Those records, as far as their pages are loaded. While another text is searched, the last results stay. */
export function useSources(kind: SourceKindFilter, text: string, enabled = true) {
  return useInfiniteQuery({
    ...sourcesQuery(kind, text),
    select: allLoaded,
    placeholderData: (last, query) =>
      text && (query?.queryKey[2] as { kind: string } | undefined)?.kind === kind
        ? last
        : undefined,
    enabled,
  });
}

/** Whether the search had to end before it had looked through all records. */
export function useIsPartial(kind: SourceKindFilter, text: string): boolean {
  const { data } = useInfiniteQuery({
    ...sourcesQuery(kind, text),
    select: ({ pages }) => pages.some(({ isPartial }) => isPartial),
    enabled: text !== "",
  });
  return data === true;
}

/** Whether the library is known to hold no record at all. */
export function useNoRecords(enabled: boolean): boolean {
  return useSources("all", "", enabled).data?.length === 0 && enabled;
}
