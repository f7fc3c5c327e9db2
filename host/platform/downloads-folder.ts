import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { applicationDataFolder } from "./system-folders.ts";

/** How the desktops of Linux write down the user's folders: each is absolute or begins with the home folder. */
const DOWNLOADS = /^[ \t]*XDG_DOWNLOAD_DIR="(\$HOME(?=[/"])|(?=\/))(.*)"[ \t]*$/m;

function textOf(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}

/** The user's folder for downloads, which Linux may call by another name. */
export function downloadsFolder(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv = process.env,
  home: string = homedir(),
): string {
  const written =
    platform === "linux" &&
    DOWNLOADS.exec(textOf(join(applicationDataFolder(platform, env, home), "user-dirs.dirs")));
  if (!written) return join(home, "Downloads");
  const [, start, path] = written;
  return join(start ? home : "/", path!.replace(/\\(.)/g, "$1"));
}
