import type { NotificationRefusal, NotificationTarget } from "#api";
import { SessionId } from "#harness";
import type { Libraries } from "../library/libraries.ts";
import type { LibraryHandle } from "../library/library.ts";
import { readProfiles } from "../profiles.ts";

export interface Way {
  userData: string;
  libraries: Libraries;
  switchProfile: (id: string) => Promise<unknown>;
  /** Whether the maker still announces it; the backend is asked first. */
  hasAnnouncement: (id: string) => Promise<boolean>;
}

/** Opens the library in which a notification's target lies, and says why not when it can't be shown. */
export async function reachTarget(
  { userData, libraries, switchProfile, hasAnnouncement }: Way,
  target: NotificationTarget,
  profileId: string | null,
): Promise<NotificationRefusal | null> {
  const isElsewhere = () => profileId !== null && profileId !== readProfiles(userData).currentId;
  if (libraries.inMaintenance()) return "busy";
  await libraries.settled().catch(() => {});
  if (target.type === "announcement")
    return (await hasAnnouncement(target.announcementId)) ? null : "missing";
  if (profileId && isElsewhere()) {
    if (!readProfiles(userData).profiles.some(({ id }) => id === profileId)) return "missing";
    if (libraries.hasActiveTasks()) return "busy";
    await switchProfile(profileId);
  }
  const isThere = await holds(libraries.current(), target);
  if (libraries.inMaintenance() || isElsewhere()) return "busy";
  return isThere ? null : "missing";
}

async function holds(library: LibraryHandle | null, target: NotificationTarget): Promise<boolean> {
  if ("sourceId" in target && target.sourceId)
    return (await library?.hasSource(target.sourceId)) ?? false;
  if (target.type !== "conversation") return true;
  await library?.ready;
  return Boolean(
    await library?.harness?.manager.header(SessionId.parse(target.sessionId)).catch(() => null),
  );
}
