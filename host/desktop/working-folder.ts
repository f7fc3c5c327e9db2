import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, isAbsolute, parse, resolve, sep } from "node:path";
import { chooseFolder, type PathChoice } from "#platform";
import { changeDesktopState, readDesktopState } from "./desktop-state.ts";
import { t } from "./translation.ts";

const RECENT_MAX = 8;

/** Why an agent may not work in a folder; null when it may. */
export function checkCwdChoice(path: string, home: string, userData: string): string | null {
  if (!isAbsolute(path)) return t("cwd.notAbsolute");
  const folder = resolve(path);
  if (folder === parse(folder).root || /^\/Volumes\/[^/]+$/.test(folder)) return t("cwd.diskRoot");
  if (folder === resolve(home)) return t("cwd.home");
  return (folder + sep).startsWith(resolve(userData) + sep) ? t("cwd.userData") : null;
}

export function rememberCwd(userData: string, path: string): void {
  changeDesktopState(userData, ({ recentCwds }) => ({
    recentCwds: [path, ...recentCwds.filter((other) => other !== path)].slice(0, RECENT_MAX),
  }));
}

/** A folder that is gone stays in the file: it is listed again when its disk is back. */
export function recentCwds(userData: string): string[] {
  return readDesktopState(userData).recentCwds.filter((path) => existsSync(path));
}

/** Lets the user choose working folders. A development run may list the answers beforehand. */
export function folderPicker(userData: string, platform: NodeJS.Platform, scripted?: string) {
  const answers = scripted?.split(delimiter).filter(Boolean) ?? [];
  const ask = async (): Promise<PathChoice> => {
    const path = answers.length > 1 ? answers.shift() : answers[0];
    return path ? { path } : chooseFolder(t("shell.pickCwdTitle"), platform);
  };
  return async () => {
    const choice = await ask();
    if (choice === "cancelled") return null;
    if (choice === "unavailable") return { error: t("shell.noDialogs") };
    const error = checkCwdChoice(choice.path, homedir(), userData);
    if (error) return { error };
    rememberCwd(userData, choice.path);
    return choice;
  };
}
