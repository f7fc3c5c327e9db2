import { useMemo } from "react";
import type { Snapshot } from "#harness";
import { indexSavedAttachments, indexSavedOutputs } from "#window/chats";
import type { ChatLinks, TranscriptContextValue } from "../transcript/context.ts";
import { useSameItems } from "../transcript/same-items.ts";

/** What the rows know of their chat; a new value only when something in it has changed. */
export function useContextOf(
  sessionId: string,
  snapshot: Snapshot | null,
  links: ChatLinks,
): TranscriptContextValue {
  const cards = useSameItems(snapshot?.transcript.filter(({ kind }) => kind === "ingest") ?? []);
  const { cwd = "", restorePaths } = snapshot?.header ?? {};
  const allowSoftOnly = snapshot?.run.softOnlyAllowed ?? false;
  return useMemo(
    () => ({
      ...links,
      sessionId,
      folder: { cwd, restorePaths },
      savedAttachments: indexSavedAttachments(cards),
      savedOutputs: indexSavedOutputs(cards),
      allowSoftOnly,
    }),
    [links, sessionId, cwd, restorePaths, cards, allowSoftOnly],
  );
}
