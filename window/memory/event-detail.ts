import { useQuery } from "@tanstack/react-query";
import { routes } from "#api";
import { api, nullIfGone, queryKeys } from "#window/lib";

/** Null for a memory that no longer exists. */
export function useEventDetail(eventId = "") {
  return useQuery({
    queryKey: queryKeys.timelineEvent(eventId),
    queryFn: ({ signal }) =>
      api(routes.timeline.detail, { params: { eventId }, signal }).catch(nullIfGone),
    enabled: eventId !== "",
  });
}
