import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import { delimiter, dirname, join } from "node:path";
import type { StandInVendor } from "./stand-in-vendor.ts";

export type CodingAgent = "claude" | "codex";

type Vendor = Pick<StandInVendor, "origin" | "baseUrl">;

const PACKAGES = join(import.meta.dirname, "../node_modules");

/** The real programs, as the project's own packages bring them. */
export const AGENT_PROGRAMS: Record<CodingAgent, string> = {
  claude: join(
    PACKAGES,
    `@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}/claude`,
  ),
  codex: createRequire(import.meta.url).resolve("@openai/codex/bin/codex.js"),
};

/** The folder in a test's home that comes first on its search path. */
const commandsOf = (home: string) => join(home, ".bin");

/** Puts a shell script on a computer's search path, in place of any program of that name. */
export function replaceCommand(home: string, command: string, script: string): void {
  const file = join(commandsOf(home), command);
  // Writing through a link would change the installed package.
  rmSync(file, { force: true });
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}

/**
 * The variables of a user's computer, built from nothing: the developer's own keys, sign-ins and coding
 * agents have no say in a test. The named agents are installed and signed in to the vendor.
 */
export function computerEnv(
  home: string,
  vendor: Vendor,
  agents: readonly CodingAgent[] = [],
): Record<string, string> {
  const commands = commandsOf(home);
  mkdirSync(commands, { recursive: true });
  for (const agent of agents) symlinkSync(AGENT_PROGRAMS[agent], join(commands, agent));
  const node = agents.includes("codex") ? [dirname(process.execPath)] : [];
  const folders = [...node, "/usr/bin", "/bin"].map((folder) => withoutAgents(folder, home));
  if (agents.includes("codex")) configureCodex(home, vendor);
  // Coding agents leave folders among the temporary files, which go with this home.
  const temporary = join(home, ".tmp");
  mkdirSync(temporary, { recursive: true });
  return {
    HOME: home,
    TMPDIR: temporary,
    PATH: [commands, ...folders].join(delimiter),
    ...(agents.includes("claude") && {
      ANTHROPIC_BASE_URL: vendor.origin,
      ANTHROPIC_AUTH_TOKEN: "signed-in",
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
      // Lets it start as root, as in a container.
      IS_SANDBOX: "1",
    }),
  };
}

/**
 * A system folder for the search path. If a coding agent is installed in it, a folder with links to all the
 * rest takes its place.
 */
function withoutAgents(folder: string, home: string): string {
  const agents = Object.keys(AGENT_PROGRAMS);
  if (!agents.some((agent) => existsSync(join(folder, agent)))) return folder;
  const links = join(home, ".system", folder);
  mkdirSync(links, { recursive: true });
  for (const name of readdirSync(folder)) {
    if (!agents.includes(name)) symlinkSync(join(folder, name), join(links, name));
  }
  return links;
}

function configureCodex(home: string, vendor: Vendor): void {
  mkdirSync(join(home, ".codex"));
  const settings = `model = "stand-in"
model_provider = "standin"
[model_providers.standin]
name = "Stand-in"
base_url = "${vendor.baseUrl}"
wire_api = "responses"
request_max_retries = 0
stream_max_retries = 0
[analytics]
enabled = false
[features]
plugins = false
apps = false
`;
  writeFileSync(join(home, ".codex/config.toml"), settings);
}

/** The command lines of the processes that were started with this home folder. */
export function processesIn(home: string): string[] {
  const processes =
    process.platform === "linux"
      ? readdirSync("/proc").map(commandAndVariables)
      : String(execFileSync("ps", ["-axwwE", "-o", "command"], { maxBuffer: 2 ** 28 })).split("\n");
  return processes.filter((line) => line.includes(`HOME=${home}`)).map((line) => line.slice(0, 99));
}

/** Empty for what is no process, has ended or is somebody else's. */
function commandAndVariables(id: string): string {
  try {
    const parts = ["cmdline", "environ"].map((file) => readFileSync(`/proc/${id}/${file}`, "utf8"));
    return parts.join("").replaceAll("\0", " ");
  } catch {
    return "";
  }
}
