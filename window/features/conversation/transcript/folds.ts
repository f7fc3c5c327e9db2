import type { AssistantItem, TranscriptItem } from "#harness";
import { i18n } from "#window/lib";

/** The work that led to an answer, under one line. */
export interface Fold {
  kind: "fold";
  /** Of the answer, or of the last item where there is no answer. */
  id: string;
  process: TranscriptItem[];
  /** The answer's own. */
  reasoning: string | null;
  label: string;
}

export type TurnSegment = Fold | { kind: "item"; item: TranscriptItem; hideReasoning: boolean };

const FOLDABLE = new Set(["assistant", "tool", "approval"]);

const isMessage = (item: TranscriptItem): item is AssistantItem =>
  item.kind === "assistant" && item.text !== "";

/** Empty for items that draw nothing. */
function foldLabel(items: readonly TranscriptItem[], reasoning: string | null): string {
  const counts = [
    ["tools", items.filter(({ kind }) => kind === "tool").length],
    ["messages", items.filter(isMessage).length],
    ["approvals", items.filter(({ kind }) => kind === "approval").length],
  ] as const;
  const parts = counts.flatMap(([what, count]) =>
    count ? [i18n.t(`agent:fold.${what}`, { count })] : [],
  );
  if (parts.length) return parts.join(" · ");
  const hasThought = reasoning || items.some((item) => item.kind === "assistant" && item.reasoning);
  return hasThought ? i18n.t("agent:fold.reasoning") : "";
}

const open = (item: TranscriptItem, hideReasoning = false): TurnSegment => ({
  kind: "item",
  item,
  hideReasoning,
});

/** What came after the last answer stays in sight until the turn ends. */
function foldTail(process: TranscriptItem[], finished: boolean): TurnSegment[] {
  const label = finished && foldLabel(process, null);
  if (!label) return process.map((item) => open(item));
  return [{ kind: "fold", id: process.at(-1)!.id, process, reasoning: null, label }];
}

function foldSegment(items: TranscriptItem[], finished: boolean): TurnSegment[] {
  const answer = items.findLast(isMessage);
  if (!answer) return foldTail(items, finished);
  const at = items.lastIndexOf(answer);
  const process = items.slice(0, at);
  const reasoning = answer.reasoning || null;
  const label = foldLabel(process, reasoning);
  const fold: Fold = { kind: "fold", id: answer.id, process, reasoning, label };
  return [
    ...(label ? [fold] : []),
    open(answer, reasoning !== null),
    ...foldTail(items.slice(at + 1), finished),
  ];
}

/** A turn as it is drawn: answers, steers and failures stand open, and the work between them is folded. */
export function foldProcess(items: readonly TranscriptItem[], finished: boolean): TurnSegment[] {
  const segments: TurnSegment[] = [];
  let start = 0;
  for (const [index, item] of items.entries()) {
    if (FOLDABLE.has(item.kind)) continue;
    segments.push(...foldSegment(items.slice(start, index), finished), open(item));
    start = index + 1;
  }
  return [...segments, ...foldSegment(items.slice(start), finished)];
}
