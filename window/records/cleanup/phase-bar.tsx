import { classes } from "#window/ui";
import type { CardRow, RowPhase } from "./card-state.ts";

export const FILLS: Record<RowPhase, string> = {
  gone: "bg-stone-strong",
  loading: "bg-stone-strong",
  running: "bg-warning motion-safe:animate-breathe",
  waiting: "bg-warning/45",
  done: "bg-success",
  undescribed: "bg-warning",
  failed: "bg-error",
};

/** Up to so many records each has a segment of its own; beyond, the gaps would take all the room. */
const SINGLE_SEGMENTS = 60;

/** The states of a card's records, in their order, as one thin bar. */
export function PhaseBar({ rows }: { rows: readonly CardRow[] }) {
  const isJoined = rows.length > SINGLE_SEGMENTS;
  const segments: { id: string; phase: RowPhase; records: number }[] = [];
  for (const { sourceId, phase } of rows) {
    const last = segments.at(-1);
    if (isJoined && last?.phase === phase) last.records++;
    else segments.push({ id: sourceId, phase, records: 1 });
  }
  return (
    <div
      aria-hidden
      className={classes(
        "mx-3 mb-1.5 flex h-0.75 overflow-hidden rounded-full",
        !isJoined && "gap-px",
      )}
    >
      {segments.map(({ id, phase, records }) => (
        <span key={id} className={FILLS[phase]} style={{ flexGrow: records }} />
      ))}
    </div>
  );
}
