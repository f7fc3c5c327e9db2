import { useMemo } from "react";
import { asItemId, asRunId, type TranscriptItem } from "#harness";

/** A message on its way: an agent that has to start first takes it seconds later. */
export interface ArrivingMessage {
  text: string;
  since: number;
}

const NO_ITEMS: readonly TranscriptItem[] = [];

/** A chat's items, with the arriving message at their end until the chat itself holds it. */
export function useItemsWith(
  arriving: ArrivingMessage | null,
  items: readonly TranscriptItem[] = NO_ITEMS,
) {
  return useMemo(() => {
    const isAwaited =
      arriving && !items.some(({ kind, ts }) => kind === "user" && ts >= arriving.since);
    if (!isAwaited) return { items, isAwaited: false };
    const { text, since: ts } = arriving;
    const [id, runId] = [asItemId("arriving"), asRunId("arriving")];
    const message: TranscriptItem = { kind: "user", id, runId, ts, text, attachments: [] };
    return { items: [...items, message], isAwaited: true };
  }, [arriving, items]);
}
