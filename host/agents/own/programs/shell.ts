import { existsSync } from "node:fs";
import { win32 } from "node:path";
import { childEnv } from "#sessions";
import { isSecretVariable } from "#text";

export interface Shell {
  label: "bash" | "PowerShell";
  /** The command line that runs one command text. */
  argv(command: string): string[];
}

/** On Windows, Git's bash: the one on the search path mostly belongs to WSL and runs commands in Linux. */
export function detectShell(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
  exists: (path: string) => boolean = existsSync,
): Shell {
  if (platform !== "win32") return bash("bash");
  const folders = [
    env.ProgramFiles,
    env["ProgramFiles(x86)"],
    env.LOCALAPPDATA && win32.join(env.LOCALAPPDATA, "Programs"),
  ];
  const found = folders
    .flatMap((folder) => (folder ? win32.join(folder, "Git", "bin", "bash.exe") : []))
    .find(exists);
  if (found) return bash(found);
  return {
    label: "PowerShell",
    argv: (command) => ["powershell.exe", "-NoProfile", "-NonInteractive", "-Command", command],
  };
}

const bash = (program: string): Shell => ({
  label: "bash",
  argv: (command) => [program, "-c", command],
});

/** Turns off pagers, prompts and colours. */
const ENV_OVERRIDES = {
  NO_COLOR: "1",
  TERM: "dumb",
  PAGER: "cat",
  GIT_PAGER: "cat",
  GIT_TERMINAL_PROMPT: "0",
};

/** The environment of the agent's commands: the user's own, without secrets. */
export function bashEnv(base: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const secrets = Object.keys(base).filter(isSecretVariable);
  return childEnv(base, ENV_OVERRIDES, secrets);
}
