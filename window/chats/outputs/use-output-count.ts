import { keepPreviousData, useQuery } from "@tanstack/react-query";
import type { SessionListItem } from "#harness";
import { harness, lanes, queryClient, queryKeys } from "#window/lib";
import { uniqueOutputs } from "./outputs.ts";

/** How many of a group's newest chats are counted. */
const COUNTED_CHATS = 30;

interface Counted {
  updatedAt: number;
  paths: string[];
}

const isRunning = ({ activity }: SessionListItem) => activity.status === "running";

/** Reading a chat loads its whole log. */
const inTurn = lanes(2);

/** Read again only when the chat has changed and is at rest. */
async function outputPathsOf(chat: SessionListItem): Promise<string[]> {
  const { sessionId, updatedAt } = chat;
  const queryKey = queryKeys.chatOutputs(sessionId);
  const known = queryClient.getQueryData<Counted>(queryKey);
  if (known && (known.updatedAt === updatedAt || isRunning(chat))) return known.paths;

  async function queryFn(): Promise<Counted> {
    const { snapshot } = await inTurn(() => harness.rpc("session/get", { sessionId }));
    return {
      updatedAt,
      paths: uniqueOutputs(snapshot.transcript, snapshot.header).map(({ abs }) => abs),
    };
  }
  const read = queryClient.fetchQuery({
    queryKey,
    queryFn,
    staleTime: 0,
    gcTime: Infinity,
    retry: false,
  });
  return read.then(
    ({ paths }) => paths,
    () => [],
  );
}

/** How many files the agents wrote in a group of chats; undefined until they have been counted once. */
export function useOutputCount(
  chats: readonly SessionListItem[],
  enabled: boolean,
): number | undefined {
  const counted = chats.slice(0, COUNTED_CHATS);
  const stamp = counted
    .map((chat) => `${chat.sessionId}:${isRunning(chat) || chat.updatedAt}`)
    .join("|");
  return useQuery({
    queryKey: queryKeys.groupOutputs(stamp),
    queryFn: async () => new Set((await Promise.all(counted.map(outputPathsOf))).flat()).size,
    placeholderData: keepPreviousData,
    enabled,
  }).data;
}
