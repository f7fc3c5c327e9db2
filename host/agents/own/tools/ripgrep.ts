import { runProcess } from "../programs/run-process.ts";
import type { ToolContext } from "../runtime/tool.ts";

/** The search program and the environment that it runs in. */
export interface Ripgrep {
  path: string;
  env: NodeJS.ProcessEnv;
}

/** The path of the search program that comes with this one; null when it has none for this machine. */
export async function defaultRgPath(): Promise<string | null> {
  try {
    return (await import("@vscode/ripgrep")).rgPath;
  } catch {
    return null;
  }
}

const PASSED_ON = ["PATH", "HOME", "LANG", "LC_ALL", "TMPDIR"];

export function ripgrep(path: string, env: NodeJS.ProcessEnv): Ripgrep {
  const passedOn = PASSED_ON.filter((name) => env[name]).map((name) => [name, env[name]]);
  return { path, env: Object.fromEntries(passedOn) as NodeJS.ProcessEnv };
}

/** A search of everything but what git ignores. `cut`: there was more than time and memory allowed. */
export async function search(
  { path, env }: Ripgrep,
  tool: string,
  args: readonly string[],
  { cwd, signal }: ToolContext,
): Promise<{ output: string; cut: boolean } | { error: string }> {
  const result = await runProcess({
    argv: [path, "--hidden", "--no-require-git", "--glob=!**/.git/**", ...args],
    cwd,
    env,
    signal,
    timeoutMs: 60_000,
    keep: "head",
  });
  if (result.aborted) return { error: "[已中止]" };
  const { stdout: output, stderr, exitCode, dropped, timedOut } = result;
  // One folder that cannot be read doesn't spoil what was found elsewhere.
  if (exitCode === 2 && output === "") {
    return { error: `${tool} 失败:${stderr.trim() || "ripgrep 退出码 2"}` };
  }
  return { output, cut: dropped > 0 || timedOut };
}
