/*
 * Joins the backup controller to the running program: where the profiles lie, how the libraries
 * are held still, which providers have keys and how access from outside is withdrawn. Most of this
 * is handed over as functions, so the controller gets the state at the time it asks and not that
 * of the start.
 */
import { DEFAULT_PROFILE } from "#api";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { BackupController } from "#backup";
import { removeWhenFree } from "#disk";
import type { Libraries } from "./library/libraries.ts";
import { dirsOfRun } from "./library/library-dirs.ts";
import type { ProgramRun } from "./library/library-options.ts";
import { readProfiles } from "./profiles.ts";

/** The one controller of backups and restores, joined to this run of the program. */
export function createBackups(program: ProgramRun, libraries: Libraries): BackupController {
  const { userData, version: appVersion } = program;
  return new BackupController({
    userData,
    defaultData: dirsOfRun(program, DEFAULT_PROFILE.id).data,
    layout() {
      const { profiles, currentId } = readProfiles(userData);
      // The folders of this run are spread last and win over fields of the same name in the
      // profile.
      const placed = profiles.map((profile) => ({ ...profile, ...dirsOfRun(program, profile.id) }));
      return { userData, appVersion, profiles: placed, currentId };
    },
    exclusive: libraries.exclusive,
    requireIdle: libraries.requireIdle,
    keyedIds: () => keyedIds(program),
    async invalidateExternalAccess() {
      // A service that is there is told to invalidate its grants itself; without one, the file of
      // grants is removed directly.
      const service = await program.external?.service();
      if (service) service.invalidateAll();
      else await removeWhenFree(join(userData, "external-mcp-grants.json"));
    },
  });
}

/** A file of keys that is locked reads as an empty one, so an empty one is not believed. */
async function keyedIds(program: ProgramRun): Promise<string[] | null> {
  const { createCredentials, credentialsFileOf } = await import("./library/models.ts");
  if (!existsSync(credentialsFileOf(program.userData))) return [];
  const keys = await createCredentials(program)
    .list()
    .catch(() => []);
  // No file means surely no keys, hence the empty list above. A file that yields none, or whose
  // listing failed, gives null: it is not known which providers have keys.
  return keys.length > 0 ? keys.map(({ providerId }) => providerId) : null;
}
