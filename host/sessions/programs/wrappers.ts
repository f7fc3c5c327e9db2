import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isCmdWrapper } from "./launch.ts";

// Package managers on Windows put a script in front of each program. The coding agents' own libraries
// need the program itself.

/** Where a package lies that a wrapper script belongs to. */
const npmPackageDir = (wrapper: string, packageName: string): string =>
  join(dirname(wrapper), "node_modules", ...packageName.split("/"));

/** The entry that a Claude Code package names in its manifest. */
function claudeBinOf(packageDir: string): string | null {
  try {
    const { bin } = JSON.parse(readFileSync(join(packageDir, "package.json"), "utf8")) as {
      bin?: unknown;
    };
    const entry = typeof bin === "string" ? bin : (bin as { claude?: unknown } | undefined)?.claude;
    return typeof entry === "string" && entry ? entry : null;
  } catch {
    return null;
  }
}

export interface ClaudeLaunch {
  pathToClaudeCodeExecutable?: string;
  /** The interpreter of a script. */
  executable?: "node";
}

/** What the Claude Code library has to start; nothing means its own default. */
export function claudeSdkLaunch(
  executable: string | null | undefined,
  platform: NodeJS.Platform = process.platform,
): ClaudeLaunch {
  if (!executable) return {};
  if (platform !== "win32" || !isCmdWrapper(executable)) {
    return { pathToClaudeCodeExecutable: executable };
  }
  const packageDir = npmPackageDir(executable, "@anthropic-ai/claude-code");
  const entry = [claudeBinOf(packageDir), "cli.js"]
    .flatMap((name) => (name ? join(packageDir, name) : []))
    .find((path) => existsSync(path));
  if (!entry) return {};
  const isScript = /\.[cm]?js$/i.test(entry);
  return { pathToClaudeCodeExecutable: entry, ...(isScript && { executable: "node" }) };
}

/** The Codex program behind its wrapper; the wrapper itself when it cannot be found. */
export function codexExecutable(
  executable: string,
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): string {
  if (platform !== "win32" || !isCmdWrapper(executable)) return executable;
  const [cpu, target] =
    arch === "arm64" ? ["arm64", "aarch64-pc-windows-msvc"] : ["x64", "x86_64-pc-windows-msvc"];
  const program = join("@openai", `codex-win32-${cpu}`, "vendor", target, "bin", "codex.exe");
  const roots = [
    join(npmPackageDir(executable, "@openai/codex"), "node_modules"),
    join(dirname(executable), "node_modules"),
  ];
  return roots.map((root) => join(root, program)).find((path) => existsSync(path)) ?? executable;
}
