import { useMemo, useState } from "react";
import { asItemId, asRunId, type TranscriptItem } from "#harness";

/** A message on its way: an agent that has to start first takes it seconds later. */
export interface ArrivingMessage {
  text: string;
  since: number;
}

export const NO_ITEMS: readonly TranscriptItem[] = [];

/**
 * A chat's items, with the arriving message at their end until the chat itself holds it. It stays also when
 * the chat has taken it and can't be seen yet: then `items` are missing.
 */
export function useItemsWith(
  arriving: ArrivingMessage | null | undefined,
  items: readonly TranscriptItem[] | undefined,
) {
  const [message, setMessage] = useState(arriving);
  if (message !== arriving && (arriving || items)) setMessage(arriving);
  return useMemo(() => {
    const held = items ?? NO_ITEMS;
    const isAwaited =
      message && !held.some(({ kind, ts }) => kind === "user" && ts >= message.since);
    if (!isAwaited) return { items: held, isAwaited: false };
    const { text, since: ts } = message;
    const [id, runId] = [asItemId("arriving"), asRunId("arriving")];
    const item: TranscriptItem = { kind: "user", id, runId, ts, text, attachments: [] };
    return { items: [...held, item], isAwaited: true };
  }, [message, items]);
}
