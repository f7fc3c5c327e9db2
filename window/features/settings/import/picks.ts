import type { CliSessionItem, CliSessionKind } from "#api";

type PickedSession = CliSessionItem & { kind: CliSessionKind };

/** The ticked sessions of both agents by their paths, in the order of ticking. */
export type Picks = ReadonlyMap<string, PickedSession>;

/** Ticks or unticks some sessions. */
export type OnPick = (sessions: readonly CliSessionItem[], isPicked: boolean) => void;

export function withPicks(
  picks: Picks,
  kind: CliSessionKind,
  sessions: readonly CliSessionItem[],
  isPicked: boolean,
): Picks {
  const next = new Map(picks);
  for (const session of sessions) {
    if (isPicked) next.set(session.path, { ...session, kind });
    else next.delete(session.path);
  }
  return next;
}

export const charsOf = (picks: Picks) => picks.values().reduce((sum, { chars }) => sum + chars, 0);
