import type { Profile } from "#api";

export type ProfileLayout = Profile & { data: string; harness: string; workspace: string };

/** Where everything lies that a backup holds. */
export type BackupLayout = {
  userData: string;
  appVersion: string;
  profiles: ProfileLayout[];
  currentId: string;
};
