// Runs the npm that the user has, with its own settings for registry and proxy.
import { execFile } from "node:child_process";
import { runChild } from "../child.mjs";

/** The npm that started this script, on its own Node: an installation replaces the packaged one. */
function npm(...args) {
  const { npm_execpath: script = "", npm_node_execpath: node = process.execPath } = process.env;
  if (script.endsWith("npm-cli.js"))
    return { command: node, args: [script, ...args], shell: false };
  // On Windows npm is a batch file, which only a shell runs.
  return { command: "npm", args, shell: process.platform === "win32" };
}

/** Runs npm in this terminal, for the packaged Node, and resolves to its exit code. */
export function runNpm(...given) {
  const { command, args, shell } = npm(...given);
  // Relative to this folder: a whole path could hold blanks and quotes.
  const helper = "--require=./scripts/setup/inside-npm.cjs";
  return runChild(command, args, {
    shell,
    stdio: ["pipe", "inherit", "inherit"],
    env: { ...process.env, NODE_OPTIONS: [process.env.NODE_OPTIONS, helper].join(" ") },
    // npm would first wait for its connections; the next installation begins anew.
    mayBreakOff: given[0] === "ci",
  });
}

/** Why the network doesn't lead to the packages, found out within seconds; null when it does. */
export function whyUnreachable() {
  const { command, args, shell } = npm(
    "ping",
    "--fetch-retries=0",
    "--fetch-timeout=5000",
    "--loglevel=error",
  );
  return new Promise((resolve) => {
    execFile(command, args, { shell }, (_, __, said) => {
      // Any other failure is left for the installation to explain.
      const reason = /failed, reason: (.+)|(network timeout .+)/.exec(said);
      resolve(reason && (reason[1] || reason[2]));
    });
  });
}
