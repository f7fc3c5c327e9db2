import { spawn, spawnSync } from "node:child_process";
import { environmentWithoutSecrets, type Environment } from "./user-environment.ts";

/** A program of the system. Texts travel as its arguments or variables, never inside a script. */
export type Command = [program: string, args: string[], env?: Environment];

/** A PowerShell script with Windows Forms at hand, whose output is UTF-8. */
export const powerShell = (script: string, env: Environment): Command => [
  "powershell",
  [
    "-NoProfile",
    "-STA",
    // Otherwise PowerShell itself reads the input, before the script can.
    "-InputFormat",
    "None",
    "-Command",
    `Add-Type -AssemblyName System.Windows.Forms, System.Drawing; [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false; ${script}`,
  ],
  env,
];

/**
 * The owner of a Windows dialog. It keeps the dialog in front of the browser, which belongs to another
 * process; and a window without an owner would be hidden like the console of its process.
 */
export const IN_FRONT = "(New-Object Windows.Forms.Form -Property @{ TopMost = $true })";

/**
 * An AppleScript expression that shows a dialog. It names its texts `theTitle` and so on; the values
 * travel as arguments. Cancelling prints nothing.
 */
export function appleScript(expression: string, texts: Record<string, string>): Command {
  const script = `on run {${Object.keys(texts).join(", ")}}
try
tell current application to activate
end try
try
return (${expression})
on error number -128
return ""
end try
end run`;
  return ["osascript", ["-e", script, ...Object.values(texts)]];
}

/** Whether programs started with these variables read texts as UTF-8. */
function readsUtf8(env: Environment, locale: string): boolean {
  if (!/utf-?8/i.test(locale)) return false;
  // A locale that is named but not installed counts as none. Where nothing can tell, it counts as installed.
  const { stdout } = spawnSync("locale", ["charmap"], { env, encoding: "utf8", windowsHide: true });
  return !stdout?.trim() || /utf-?8/i.test(stdout);
}

export function commandEnvironment(own: Environment = {}): Environment {
  const env = { ...environmentWithoutSecrets(), ...own };
  const locale = env["LC_ALL"] || env["LC_CTYPE"] || env["LANG"] || "";
  // In any other locale the Linux dialogs refuse Chinese texts, and the browser files with Chinese names.
  if (readsUtf8(env, locale)) return env;
  return { ...env, LC_ALL: "C.UTF-8", LANGUAGE: env["LANGUAGE"] || locale };
}

/** What a command printed, without its last line break, and its exit code: null after a signal. */
export type Outcome = { code: number | null; output: string };

function run([program, args, env]: Command): Promise<Outcome | null> {
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      stdio: ["ignore", "pipe", "ignore"],
      env: commandEnvironment(env),
      windowsHide: true,
    });
    // A dialog must not outlive the program that asked.
    const end = () => child.kill();
    process.once("exit", end);
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text: string) => (output += text));
    child.once("error", () => resolve(null));
    child.once("close", (code) => {
      process.off("exit", end);
      resolve({ code, output: output.replace(/\r?\n$/, "") });
    });
  });
}

/** Runs the first of the commands that is installed, to its end; null when none is. */
export async function runFirst(commands: Command[]): Promise<Outcome | null> {
  for (const command of commands) {
    const outcome = await run(command);
    if (outcome) return outcome;
  }
  return null;
}

/** Starts a command and lets it go its own way. */
export function launch([program, args]: Command): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      stdio: "ignore",
      detached: true,
      windowsVerbatimArguments: true, // The file manager of Windows has rules of its own for quotes.
      env: environmentWithoutSecrets(),
    });
    child.once("error", reject);
    child.once("spawn", () => {
      child.unref();
      resolve();
    });
  });
}
