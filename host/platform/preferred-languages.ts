import { execFileSync } from "node:child_process";

/** The user's languages as tags like "zh-TW", the preferred one first. */
export function preferredLanguages(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): string[] {
  if (platform === "darwin" || platform === "win32") {
    try {
      return platform === "darwin" ? macLanguages() : windowsLanguages();
    } catch {
      // The language of dates and numbers is a good guess.
      return [Intl.DateTimeFormat().resolvedOptions().locale];
    }
  }
  const locale = env["LC_ALL"] || env["LC_MESSAGES"] || env["LANG"] || "";
  return [...(env["LANGUAGE"] ?? "").split(":"), locale]
    .map((name) => name.replace(/[.@].*$/, "").replace("_", "-"))
    .filter((tag) => tag && tag !== "C" && tag !== "POSIX");
}

const outputOf = (program: string, ...args: string[]) =>
  execFileSync(program, args, { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] });

/** From a list like `( "zh-Hans-CN", "en-US" )`. */
function macLanguages(): string[] {
  return outputOf("defaults", "read", "-g", "AppleLanguages").match(/[\w-]+/g) ?? [];
}

/** From a line like `Languages    REG_MULTI_SZ    zh-Hans-CN\0en-US`. */
function windowsLanguages(): string[] {
  const key = "HKCU\\Control Panel\\International\\User Profile";
  const line = /REG_MULTI_SZ\s+(\S+)/.exec(outputOf("reg", "query", key, "/v", "Languages"));
  return line![1]!.split("\\0");
}
