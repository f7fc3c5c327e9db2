import { useQuery } from "@tanstack/react-query";
import { routes } from "#api";
import { api, queryKeys } from "#window/lib";

export function useEventDetail(eventId = "") {
  return useQuery({
    queryKey: queryKeys.timelineEvent(eventId),
    queryFn: ({ signal }) => api(routes.timeline.detail, { params: { eventId }, signal }),
    enabled: eventId !== "",
  });
}
