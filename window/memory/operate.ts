import { routes, type BodyOf } from "#api";
import { messageOf } from "#text";
import { api, queryClient, queryKeys } from "#window/lib";
import { toast, useChange } from "#window/ui";

/** An operation on one memory may change every view of the library. */
export function invalidateMemory(): void {
  const { graph, timelineRoot, sourcesRoot } = queryKeys;
  for (const key of [graph, timelineRoot, sourcesRoot])
    void queryClient.invalidateQueries({ queryKey: key() });
}

export function useOperate(kind: "node" | "event", id: string) {
  return useChange(
    async (body: BodyOf<typeof routes.memory.operate>) => {
      await api(routes.memory.operate, { params: { kind, id }, body });
      invalidateMemory();
    },
    (error) => toast(messageOf(error), "error", 6000),
  );
}
