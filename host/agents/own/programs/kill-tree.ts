import type { ChildProcess } from "node:child_process";

/** The process groups that commands of the agent may still have. */
const groups = new Set<number>();
process.on("exit", () => {
  for (const pid of groups) signalGroup(pid, "SIGKILL");
});

/** Remembers the group of a child, so that it doesn't outlive this program; returns what forgets it. */
export function watchGroup(pid: number): () => void {
  groups.add(pid);
  return () => groups.delete(pid);
}

/**
 * Ends a child with everything it has started: first asking, then, after `graceMs`, for good. What was
 * started may still run when the child itself has ended.
 */
export function killTree(pid: number, child: ChildProcess, graceMs: number): void {
  const forget = watchGroup(pid);
  signalTree(pid, child, "SIGTERM");
  setTimeout(() => {
    signalTree(pid, child, "SIGKILL");
    forget();
  }, graceMs).unref();
}

function signalTree(pid: number, child: ChildProcess, signal: NodeJS.Signals): void {
  if (!signalGroup(pid, signal)) child.kill(signal);
}

/** False where there are no groups, and when the group has ended. */
function signalGroup(pid: number, signal: NodeJS.Signals): boolean {
  if (process.platform === "win32") return false;
  try {
    return process.kill(-pid, signal);
  } catch {
    return false;
  }
}
