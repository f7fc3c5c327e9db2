import { spawn, type ChildProcess, type SpawnOptions } from "node:child_process";

/** What really has to be started for a command. */
export interface LaunchForm {
  command: string;
  args: string[];
  /** The arguments are quoted already and must reach the program as they are. */
  verbatim: boolean;
}

/** Whether this is a script in which Windows package managers wrap a program. */
export const isCmdWrapper = (path: string): boolean => /\.(cmd|bat)$/i.test(path);

/** Only the command interpreter can start a wrapper script. */
export function launchOf(
  command: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): LaunchForm {
  if (platform !== "win32" || !isCmdWrapper(command)) {
    return { command, args: [...args], verbatim: false };
  }
  const line = [`"${command}"`, ...args.map(quoted)].join(" ");
  // The interpreter takes the outer pair of quotes away.
  return {
    command: env.ComSpec || "cmd.exe",
    args: ["/d", "/s", "/c", `"${line}"`],
    verbatim: true,
  };
}

/**
 * An argument that neither the interpreter nor the program takes for more than one. A quote is doubled,
 * not escaped: the interpreter knows no escape and would read what follows as a command.
 */
function quoted(argument: string): string {
  if (/^[\w.=-]+$/.test(argument)) return argument;
  return `"${argument.replace(/\\+(?="|$)/g, "$&$&").replaceAll('"', '""')}"`;
}

export function spawnCli(
  command: string,
  args: readonly string[],
  options: SpawnOptions = {},
): ChildProcess {
  const { env = process.env } = options;
  const form = launchOf(command, args, env);
  return spawn(form.command, form.args, {
    ...options,
    // The interpreter looks for programs in the working folder first, and a chat's may hold a stranger's.
    env: form.verbatim ? { ...env, NoDefaultCurrentDirectoryInExePath: "1" } : env,
    windowsHide: true,
    windowsVerbatimArguments: form.verbatim,
  });
}
