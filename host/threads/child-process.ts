import { fork } from "node:child_process";
import type { Peer } from "./worker-channel.ts";

/**
 * All that a child inherits of the environment, so that no key or token reaches it by accident. Windows
 * starts nothing without `SystemRoot`.
 */
const INHERITED = ["SystemRoot", "TZ", "NODE_COMPILE_CACHE"];

export type ProcessOptions = {
  /** Further variables for the child. */
  env?: Record<string, string>;
  execArgv?: string[];
  /** What the child writes to its standard error goes to the host's. */
  showsErrors?: boolean;
};

/**
 * Starts a process to be asked through a WorkerChannel. Unlike a thread it gives all its memory back, can be
 * ended in the middle of native code, and takes nothing with it when it crashes. Its script calls `joinHost`.
 */
export function startProcess(
  script: string | URL,
  data: object,
  options: ProcessOptions = {},
): Peer {
  const { env, execArgv = [], showsErrors } = options;
  const child = fork(script, [JSON.stringify(data)], {
    env: { ...Object.fromEntries(INHERITED.map((name) => [name, process.env[name]])), ...env },
    execArgv,
    serialization: "advanced",
    stdio: ["ignore", "ignore", showsErrors ? "inherit" : "ignore", "ipc"],
  });
  const ended = new Promise((settle) => child.once("exit", settle).on("error", settle));
  const peer: Peer = {
    on: (event, listener) => child.on(event, listener),
    // A message fails only when the child has gone, and its exit tells how.
    postMessage: (message) => child.send(message, () => {}),
    ref() {
      child.ref();
      child.channel?.ref();
    },
    unref() {
      child.unref();
      child.channel?.unref();
    },
    terminate() {
      peer.ref();
      child.kill("SIGKILL");
      return ended;
    },
  };
  return peer;
}

/** An orderly exit would wait for native code, or crash in it. */
const end = () => process.kill(process.pid, "SIGKILL");

/** In such a child: makes it end with the host, however that ends, and answers the data that it was started with. */
export function joinHost(): unknown {
  if (!process.connected) end();
  process.once("disconnect", end);
  return JSON.parse(process.argv[2]!);
}
