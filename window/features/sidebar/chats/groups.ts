import type { SessionListItem } from "#harness";
import { basenameOf, type GroupPreferences } from "#window/lib";

/** The key of the group of all chats whose folder the program manages. It always stands last. */
const MANAGED_GROUP = "__managed__";

/** The chats of one working folder. */
export interface SessionGroup {
  key: string;
  /** Null for the managed folders, as is the name. */
  cwd: string | null;
  name: string | null;
  /** Newest change first. */
  sessions: SessionListItem[];
}

const begun = ({ sessions }: SessionGroup) =>
  Math.min(...sessions.map(({ createdAt }) => createdAt));

/** A group that the user removed stays away until a chat is begun in its folder. */
function stillUngrouped({ cwd, sessions }: SessionGroup, { ungrouped }: GroupPreferences): boolean {
  const removedAt = cwd === null ? undefined : ungrouped[cwd];
  return removedAt !== undefined && sessions.every(({ createdAt }) => createdAt <= removedAt);
}

/** New folders first, then those that the user arranged, then the managed ones. */
export function groupSessions(
  sessions: readonly SessionListItem[],
  prefs: GroupPreferences,
): SessionGroup[] {
  const byKey = Map.groupBy(sessions, ({ cwd, cwdManaged }) => (cwdManaged ? MANAGED_GROUP : cwd));
  const groups = [...byKey].map(([key, members]): SessionGroup => {
    const cwd = key === MANAGED_GROUP ? null : key;
    const name = cwd && (prefs.names[cwd] ?? basenameOf(cwd));
    return { key, cwd, name, sessions: members.toSorted((a, b) => b.updatedAt - a.updatedAt) };
  });
  const place = ({ cwd }: SessionGroup) =>
    cwd === null ? prefs.order.length : prefs.order.indexOf(cwd);
  return groups
    .filter((group) => !stillUngrouped(group, prefs))
    .toSorted((a, b) => place(a) - place(b) || begun(b) - begun(a));
}
