import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { setTimeout as wait } from "node:timers/promises";

/** Whoever listens here has its turn. When its process is gone nobody answers, so it can't block others. */
const place =
  process.platform === "win32"
    ? `\\\\.\\pipe\\kestrilon-${createHash("sha256")
        .update(import.meta.url)
        .digest("hex")}`
    : "dist/installing.sock";

/** The listening server; null while another process has its turn. */
async function takeTurn() {
  const server = createServer((socket) => socket.destroy());
  try {
    mkdirSync("dist", { recursive: true });
    await once(server.listen(place), "listening");
  } catch (error) {
    // Some file systems know no sockets; there it goes on unprotected.
    if (error.code === "EADDRINUSE") return null;
  }
  return server;
}

async function isTaken() {
  const socket = connect(place);
  try {
    await once(socket, "connect");
    return true;
  } catch (error) {
    // Left behind by a process that is gone. What another user has left can't be removed, which ends this.
    if (error.code !== "ENOENT") rmSync(place, { force: true });
    return false;
  } finally {
    socket.destroy();
  }
}

/** Does `work` when no other process on this folder is at such work; `onWait` hears that one is. */
export async function oneAtATime(work, onWait) {
  let server = await takeTurn();
  for (let hasWaited = false; !server; server = await takeTurn())
    if (await isTaken()) {
      if (!hasWaited) onWait();
      hasWaited = true;
      await wait(500);
    }
  try {
    return await work();
  } finally {
    server.close();
  }
}
