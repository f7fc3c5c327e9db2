import { useMemo, useState } from "react";
import type { IngestItem, TranscriptItem } from "#harness";
import { useAgentSession, type FileRef } from "#window/lib";
import type { ChatFiles } from "#window/viewers";

const concernsFiles = ({ kind }: TranscriptItem) =>
  kind === "user" || kind === "tool" || kind === "ingest";

/** Returns the list of the last render as long as the new one has the same members. */
function useSameList<Item>(list: readonly Item[]): readonly Item[] {
  const [kept, keep] = useState(list);
  if (kept.length === list.length && kept.every((item, place) => item === list[place])) return kept;
  keep(list);
  return list;
}

/** What a chat tells about its files; null until it has arrived. A growing answer doesn't change it. */
export function useChatFiles(sessionId: string | null): ChatFiles | null {
  const { snapshot } = useAgentSession(sessionId);
  const items = useSameList(snapshot?.transcript.filter(concernsFiles) ?? []);
  const { cwd, cwdManaged = false, restorePaths } = snapshot?.header ?? {};
  return useMemo(
    () => (cwd === undefined ? null : { cwd, cwdManaged, restorePaths, items }),
    [cwd, cwdManaged, restorePaths, items],
  );
}

export const recordsOf = ({ sources, duplicates }: IngestItem) => [...sources, ...duplicates];

/** The cleanup card with which a record or an attachment came into the chat. */
export function ingestOf(items: readonly TranscriptItem[], ref: FileRef): IngestItem | undefined {
  return items
    .filter((item) => item.kind === "ingest")
    .find((card) =>
      ref.kind === "source"
        ? recordsOf(card).some(({ sourceId }) => sourceId === ref.sourceId)
        : ref.kind === "attachment" &&
          card.attachments.some(({ attachmentId }) => attachmentId === ref.attachmentId),
    );
}
