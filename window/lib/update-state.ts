import { useMutation, useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { queryClient } from "./query-client.ts";
import { queryKeys } from "./query-keys.ts";

const queryKey = queryKeys.updateState();

/** Whether a newer version exists, and how far its download is. With `force` the feed is asked at every mount. */
export function useUpdateState(force = false) {
  useEffect(
    () => window.kestrilon.onUpdateState((state) => void queryClient.setQueryData(queryKey, state)),
    [],
  );
  return useQuery({
    queryKey,
    queryFn: () => window.kestrilon.checkForUpdate(force),
    staleTime: force ? 0 : Infinity,
    retry: false,
  });
}

/** A failure needs no message of its own: the host's state tells it. */
export function useUpdateStep(step: "downloadUpdate" | "installUpdate") {
  return useMutation({
    mutationFn: () => window.kestrilon[step](),
    onSettled: () => void queryClient.invalidateQueries({ queryKey }),
  });
}
