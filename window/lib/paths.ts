import { contains, normalized } from "#harness";
import { i18n } from "./locale.ts";
import { getServerInfo } from "./server-info.ts";

// Paths come from the host or from agents, of any operating system: a path tells its own kind.

const separatorOf = (folder: string) => (folder.includes("\\") ? "\\" : "/");
const isAbsolute = (path: string) => /^(\/|\\\\|[A-Za-z]:[\\/])/.test(path);

/** The path from its root on, without "." and ".."; "~" stands for the user's home. */
export function absolutePath(folder: string, path: string): string {
  const home = /^~(?:$|[\\/])/.test(path) && getServerInfo().home;
  if (home) return absolutePath(home, path.slice(2));
  const separator = separatorOf(folder);
  const whole = isAbsolute(path) ? path : `${folder}${separator}${path}`;
  const [root = "", ...segments] = whole.split(/[\\/]+/);
  const kept: string[] = [];
  for (const segment of segments) {
    if (segment === "..") kept.pop();
    else if (segment && segment !== ".") kept.push(segment);
  }
  const share = whole.startsWith("\\\\") ? separator : "";
  return `${share}${root}${separator}${kept.join(separator)}`;
}

/** The path as seen from the working folder; null when it lies outside. */
export function relativeToCwd(cwd: string, path: string): string | null {
  const folder = normalized(cwd);
  return contains(folder, normalized(path)) ? path.slice(folder.length + 1) : null;
}

export function basenameOf(path: string): string {
  return path.split(/[\\/]/).findLast(Boolean) ?? path;
}

/** The folder with "~" for the user's home, so that their name isn't shown. */
export function tildeCwd(cwd: string): string {
  const { home } = getServerInfo();
  const rest = home ? relativeToCwd(home, cwd) : null;
  if (rest === null) return cwd;
  return rest ? `~${separatorOf(cwd)}${rest}` : "~";
}

/** The folder's last two levels, after "~" when it lies in the user's home. */
export function shortCwd(cwd: string): string {
  const short = tildeCwd(cwd);
  const separator = separatorOf(short);
  const parts = short.split(separator).filter(Boolean);
  if (parts[0] !== "~") return parts.slice(-2).join(separator) || short;
  return (parts.length > 3 ? ["~", "…", ...parts.slice(-2)] : parts).join(separator);
}

export function cwdLabel({ cwd, cwdManaged }: { cwd: string; cwdManaged?: boolean }): string {
  return cwdManaged ? i18n.t("ui:cwd.managed") : shortCwd(cwd);
}

/** What showing a file in its folder is called on this system. */
export function revealLabel(): string {
  const { platform } = window.kestrilon;
  return i18n.t(`ui:reveal.${platform === "darwin" || platform === "win32" ? platform : "other"}`);
}
