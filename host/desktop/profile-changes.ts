import { randomUUID } from "node:crypto";
import type { ProfileList } from "#api";
import { log, stackOf } from "#platform";
import { shorten } from "#text";
import type { Libraries, OpenProfile } from "./library/libraries.ts";
import { markProfileDeleted, removeDeletedProfiles } from "./profile-removal.ts";
import type { ProgramRun } from "./library/library-options.ts";
import { readProfiles, writeProfiles } from "./profiles.ts";
import { t } from "./translation.ts";

const NAME_MAX = 40;

function cleanName(name: string): string {
  const cleaned = shorten(name.trim(), NAME_MAX);
  if (!cleaned) throw new Error(t("profile.emptyName"));
  return cleaned;
}

function requireListed({ profiles }: ProfileList, id: string): void {
  if (!profiles.some((profile) => profile.id === id)) throw new Error(t("profile.notFound"));
}

/**
 * What the user does to the list of libraries. Changes wait in one queue with the openings of libraries,
 * and `announce` gets the resulting list.
 */
export function profileChanges(
  { userData, external, center }: Pick<ProgramRun, "userData" | "external" | "center">,
  libraries: Libraries,
  announce: (list: ProfileList) => void,
) {
  /** The list is written once its library is open: a start never meets a profile that failed to open. */
  const change = (edit: (list: ProfileList) => ProfileList) => async (open: OpenProfile) => {
    const before = readProfiles(userData);
    const after = edit(before);
    const isSwitch = after.currentId !== before.currentId;
    if (isSwitch && libraries.hasActiveTasks()) throw new Error(t("profile.switchBusy"));
    try {
      await open(after.currentId);
      writeProfiles(userData, after);
    } catch (error) {
      await open(before.currentId).catch((cause: unknown) => log(stackOf(cause)));
      throw error;
    }
    announce(after);
    return after;
  };

  return {
    createProfile: (name: string) =>
      libraries.inTurn(
        change(({ profiles }) => {
          const id = randomUUID().slice(0, 8);
          const made = { id, name: cleanName(name), createdAt: new Date().toISOString() };
          return { profiles: [...profiles, made], currentId: id };
        }),
      ),

    renameProfile: (id: string, name: string) =>
      libraries.inTurn(
        change((list) => {
          requireListed(list, id);
          const profiles = list.profiles.map((profile) =>
            profile.id === id ? { ...profile, name: cleanName(name) } : profile,
          );
          return { ...list, profiles };
        }),
      ),

    switchProfile: (id: string) =>
      libraries.inTurn(
        change((list) => {
          requireListed(list, id);
          return { ...list, currentId: id };
        }),
      ),

    deleteProfile: (id: string) =>
      libraries.inTurn(async (open) => {
        const left = await change((list) => {
          if (id === list.currentId) throw new Error(t("profile.deleteCurrent"));
          requireListed(list, id);
          return { ...list, profiles: list.profiles.filter((profile) => profile.id !== id) };
        })(open);
        await markProfileDeleted(userData, id);
        try {
          (await external?.service())?.invalidateProfile(id);
          center?.clearProfile(id);
        } finally {
          await removeDeletedProfiles(userData);
        }
        return left;
      }),
  };
}
