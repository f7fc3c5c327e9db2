import { createHash } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as wait } from "node:timers/promises";

/** Where the first instance on a folder listens for later ones. */
function doorbell(folder: string): string {
  const id = createHash("sha256").update(folder).digest("hex").slice(0, 16);
  if (process.platform === "win32") return `\\\\.\\pipe\\kestrilon-${id}`;
  const path = join(folder, "instance.sock");
  // Longer socket paths are cut silently.
  return Buffer.byteLength(path) <= 100 ? path : join(tmpdir(), `kestrilon-${id}.sock`);
}

function ring(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => {
      socket.end();
      resolve(true);
    });
    socket.once("error", () => resolve(false));
  });
}

/**
 * Makes this process the only one on a data folder until it ends, however it ends. When another
 * one has the folder, that one's `onSecond` is called instead and the answer is false.
 */
export async function claimFolder(folder: string, onSecond: () => void): Promise<boolean> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = doorbell(folder);
  const lock = new DatabaseSync(join(folder, "instance.lock"));
  try {
    // The system frees this lock when the process dies, so no stale one can keep the user out.
    lock.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
  } catch {
    lock.close();
    // The first instance may still be starting.
    for (let attempt = 0; attempt < 20 && !(await ring(path)); attempt++) await wait(100);
    return false;
  }
  if (process.platform !== "win32") rmSync(path, { force: true });
  const server = createServer((socket) => {
    socket.on("error", () => {}).end();
    onSecond();
  });
  await new Promise<void>((resolve) => {
    server.once("error", () => resolve()); // Without its doorbell the program still works.
    server.listen(path, resolve);
  });
  server.unref();
  process.once("exit", () => lock.close());
  return true;
}
