import { spawn } from "node:child_process";
import { userEnvironment, type Environment } from "./user-environment.ts";

const TIMEOUT_MS = 30_000;
const MOST_OUTPUT = 4 * 1024 * 1024;
/** What a start-up file left running may hold the output open for good. */
const LAST_OUTPUT_MS = 200;

/**
 * The variables that the user's login shell sets: programs that were not started in a terminal know
 * neither its search path nor its keys. Without an answer they are those of this process.
 */
export async function loginShellEnv(timeoutMs = TIMEOUT_MS): Promise<Environment> {
  // There a SHELL comes from a Unix-like terminal, and its search path means nothing to other programs.
  if (process.platform === "win32") return userEnvironment();
  // Start-up files may print whatever they like before it.
  const marker = `__KESTRILON_ENV_${Date.now()}__`;
  const command = `printf '%s' '${marker}'; command env -0`;
  const output = await outputOfShell(command, timeoutMs).catch(() => "");
  return variablesAfter(marker, output) ?? userEnvironment();
}

/**
 * Runs a command in an interactive login shell. It gets a session of its own: otherwise it would take
 * the terminal in which this program was started.
 */
function outputOfShell(command: string, timeoutMs: number): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const shell = spawn(process.env["SHELL"] || "/bin/zsh", ["-ilc", command], {
    env: userEnvironment(),
    detached: true,
    windowsHide: true,
    stdio: ["ignore", "pipe", "ignore"],
  });
  const kill = () => {
    try {
      if (shell.pid) process.kill(-shell.pid, "SIGKILL");
    } catch {
      shell.kill("SIGKILL");
    }
  };
  process.once("exit", kill);
  const timer = setTimeout(kill, timeoutMs);

  const chunks: Buffer[] = [];
  let size = 0;
  shell.stdout.on("data", (chunk: Buffer) => {
    chunks.push(chunk);
    size += chunk.length;
    if (size > MOST_OUTPUT) kill();
  });
  shell.once("error", reject);
  shell.once("exit", () => setTimeout(() => shell.stdout.destroy(), LAST_OUTPUT_MS).unref());
  shell.once("close", (code) => {
    if (code === 0) resolve(Buffer.concat(chunks).toString());
    else reject(new Error("The login shell gave no answer"));
  });
  return promise.finally(() => {
    clearTimeout(timer);
    process.off("exit", kill);
  });
}

function variablesAfter(marker: string, output: string): Environment | null {
  const at = output.indexOf(marker);
  if (at < 0) return null;
  const pieces = output.slice(at + marker.length).split("\0");
  const variables = pieces.flatMap((piece) => {
    const [, name, value] = /^([^=]+)=(.*)$/s.exec(piece) ?? [];
    return name === undefined ? [] : [[name, value]];
  });
  return variables.length ? (Object.fromEntries(variables) as Environment) : null;
}
