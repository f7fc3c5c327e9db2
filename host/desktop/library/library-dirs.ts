import { join } from "node:path";
import { DEFAULT_PROFILE } from "#api";

/** Where one profile keeps everything of its own. */
export interface LibraryDirs {
  /** The memory library and its originals. */
  data: string;
  /** Conversations and their attachments. */
  harness: string;
  /** A working folder for each conversation without a chosen one. */
  workspace: string;
}

export const profileFolder = (userData: string, profileId: string): string =>
  join(userData, "profiles", profileId);

export function libraryDirsFor(userData: string, profileId: string): LibraryDirs {
  const root = profileFolder(userData, profileId);
  return {
    data: join(root, "data"),
    harness: join(root, "harness"),
    workspace: join(root, "workspace"),
  };
}

/** The same, unless a development run keeps the default profile's memory elsewhere. */
export function dirsOfRun(
  { userData, defaultDataDir }: { userData: string; defaultDataDir?: string | undefined },
  profileId: string,
): LibraryDirs {
  const dirs = libraryDirsFor(userData, profileId);
  return profileId === DEFAULT_PROFILE.id && defaultDataDir
    ? { ...dirs, data: defaultDataDir }
    : dirs;
}
