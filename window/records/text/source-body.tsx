import { useInfiniteQuery, useQuery, type InfiniteData } from "@tanstack/react-query";
import { useEffect } from "react";
import { routes, type SourceChunk } from "#api";
import { api, nullIfGone, queryKeys } from "#window/lib";
import { InfiniteSentinel } from "#window/ui";
import { useSourceDetail } from "../detail/queries.ts";

export interface BodyPage {
  items: SourceChunk[];
  nextCursor: string | null;
}

/**
 * The key of a record's text as it is now. What lies under it never goes stale: the records are
 * refreshed far more often than a text changes, and a text may have megabytes.
 */
function useBodyKey(sourceId: string) {
  const version = useSourceDetail(sourceId).data?.bodyVersion;
  return { key: [...queryKeys.sourceBody(sourceId), version], isKnown: version !== undefined };
}

/** A record's text, page by page. All views share the pages; `limit` is the size of those that this one asks for. */
export function useSourceBody(sourceId: string | null | undefined, limit = 50) {
  const params = { sourceId: sourceId ?? "" };
  const { key, isKnown } = useBodyKey(params.sourceId);
  return useInfiniteQuery({
    queryKey: key,
    queryFn: ({ pageParam: after, signal }): Promise<BodyPage> =>
      api(routes.sources.body, { params, query: { limit, after }, signal }),
    initialPageParam: undefined as number | undefined,
    getNextPageParam: ({ nextCursor }) => (nextCursor === null ? undefined : Number(nextCursor)),
    enabled: isKnown,
    staleTime: "static",
  });
}

export type SourceBody = ReturnType<typeof useSourceBody>;

/** The chunks of all pages that are loaded. */
export const bodyChunks = (body: InfiniteData<BodyPage> | undefined): SourceChunk[] =>
  body?.pages.flatMap(({ items }) => items) ?? [];

/** Whether another page may be asked for now. */
const canLoadMore = ({ hasNextPage, isFetching, isError }: SourceBody): boolean =>
  hasNextPage && !isFetching && !isError;

/** Stands after the text and asks for the next page when it comes near. */
export function BodySentinel({ body }: { body: SourceBody }) {
  const loadMore = () => void body.fetchNextPage({ cancelRefetch: false });
  return <InfiniteSentinel enabled={canLoadMore(body)} onVisible={loadMore} />;
}

/** Loads pages until a chunk is among them, and then returns it. A chunk that is gone loads nothing. */
export function useCitedChunk(
  sourceId: string,
  chunkId: string | undefined,
  body: SourceBody,
): SourceChunk | undefined {
  const { key, isKnown } = useBodyKey(sourceId);
  const { data: cited } = useQuery({
    queryKey: [...key, chunkId],
    queryFn: ({ signal }) =>
      api(routes.sources.body, { params: { sourceId }, query: { chunkId }, signal }).then(
        ({ items }) => items[0] ?? null,
        nullIfGone,
      ),
    enabled: isKnown && Boolean(chunkId),
    staleTime: "static",
  });
  const pages = body.data?.pages ?? [];
  const lastLoaded = pages.findLast(({ items }) => items.length > 0)?.items.at(-1)?.ordinal ?? -1;
  const isLoaded = cited && cited.ordinal <= lastLoaded;
  const { fetchNextPage } = body;
  const isMissing = cited && !isLoaded && canLoadMore(body);
  // The last ordinal instead of a flag: a fast page may arrive before the flag's change was ever rendered.
  const loadAfter = isMissing ? lastLoaded : null;
  useEffect(() => {
    if (loadAfter !== null) void fetchNextPage({ cancelRefetch: false });
  }, [loadAfter, fetchNextPage]);
  return isLoaded ? cited : undefined;
}
