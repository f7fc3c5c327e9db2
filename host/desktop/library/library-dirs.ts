import { join } from "node:path";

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
