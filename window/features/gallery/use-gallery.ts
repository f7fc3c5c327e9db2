import { useInfiniteQuery } from "@tanstack/react-query";
import { sourcesQuery } from "#window/records";

/** The pictures that hold a text, newest first, as far as their pages are loaded. */
export function useGallery(query = "") {
  const list = useInfiniteQuery(sourcesQuery("image", query));
  const items = list.data?.pages.flatMap((page) => page.items) ?? [];
  const canLoadMore = list.hasNextPage && !list.isFetchingNextPage;
  return {
    list,
    items,
    total: list.data?.pages[0]?.total ?? items.length,
    canLoadMore,
    loadMore: () => void (canLoadMore && list.fetchNextPage()),
  };
}
