import { execFileSync } from "node:child_process";

/** The user's languages as tags like "zh-TW", the preferred one first. */
export function preferredLanguages(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): string[] {
  if (platform === "darwin") {
    try {
      const list = execFileSync("defaults", ["read", "-g", "AppleLanguages"], { encoding: "utf8" });
      return list.match(/[\w-]+/g) ?? [];
    } catch {
      return [new Intl.Locale(Intl.DateTimeFormat().resolvedOptions().locale).toString()];
    }
  }
  if (platform === "win32") return [Intl.DateTimeFormat().resolvedOptions().locale];
  const locale = env["LC_ALL"] || env["LC_MESSAGES"] || env["LANG"] || "";
  return [...(env["LANGUAGE"] ?? "").split(":"), locale]
    .map((name) => name.replace(/[.@].*$/, "").replace("_", "-"))
    .filter((tag) => tag && tag !== "C" && tag !== "POSIX");
}
