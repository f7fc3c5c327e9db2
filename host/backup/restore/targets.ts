import { join } from "node:path";

/** `defaultData` is where the default profile keeps its memory. */
export type Machine = { userData: string; defaultData: string };

/** All that a restore may ever replace. */
export function targetsOf({ userData, defaultData }: Machine) {
  return {
    profiles: join(userData, "profiles"),
    profileList: join(userData, "profiles.json"),
    prefs: join(userData, "harness", "prefs.json"),
    desktop: join(userData, "desktop.json"),
    pairings: join(userData, "plovik-credentials"),
    defaultData,
  };
}
