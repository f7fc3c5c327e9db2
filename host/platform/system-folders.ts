import { homedir } from "node:os";
import { join, resolve } from "node:path";

/** The folder in which this system's programs keep their data for the user. */
export function applicationDataFolder(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
  home: string = homedir(),
): string {
  if (platform === "win32") return env["APPDATA"] || join(home, "AppData", "Roaming");
  if (platform === "darwin") return join(home, "Library", "Application Support");
  return env["XDG_CONFIG_HOME"] || join(home, ".config");
}

const SWITCH = "--user-data-dir";

/** The folder that the last such switch names; undefined when there is none. */
function fromArguments(args: string[]): string | undefined {
  const at = args.findLastIndex((one) => one === SWITCH || one.startsWith(`${SWITCH}=`));
  if (at < 0) return undefined;
  if (args[at] !== SWITCH) return args[at]!.slice(SWITCH.length + 1);
  const next = args[at + 1] ?? "";
  return next.startsWith("--") ? "" : next;
}

/**
 * The one folder that holds everything of the user on this computer. A switch on the command line
 * chooses it, else the environment, else it is the program's usual place.
 */
export function userDataPath(
  applicationData: string,
  packaged: boolean,
  channel: string,
  args: string[],
  environment: string | undefined,
): string {
  const chosen = fromArguments(args) ?? environment;
  if (chosen === undefined) {
    const name = packaged
      ? channel === "staging"
        ? "kestrilon-staging"
        : "kestrilon"
      : "kestrilon-dev";
    return resolve(join(applicationData, name));
  }
  if (!chosen.trim()) throw new Error("userData 目录不能为空");
  return resolve(chosen);
}
