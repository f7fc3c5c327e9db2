import { fork } from "node:child_process";
import type { Peer } from "./worker-channel.ts";

export type ProcessOptions = {
  /** All that the child knows of the environment: no key or token reaches it by accident. */
  env?: Record<string, string>;
  execArgv?: string[];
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
  const { env, execArgv = [] } = options;
  const child = fork(script, [JSON.stringify(data)], {
    // Windows starts nothing without this one.
    env: { SystemRoot: process.env["SystemRoot"], ...env },
    execArgv,
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  const ended = new Promise((settle) => child.once("exit", settle).once("error", settle));
  const peer: Peer = {
    on: (event, listener) => child.on(event, listener),
    postMessage: (message) => child.send(message),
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
