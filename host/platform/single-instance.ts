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

/** Opening a window out of the tray takes a few seconds at most. */
const SILENCE_MS = 20_000;

/** Whether the instance behind the doorbell has shown itself to the user. */
function ring(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path);
    socket.once("data", () => resolve(true));
    socket.setTimeout(SILENCE_MS, () => {
      resolve(true); // It hangs, and would hold up every later start as well.
      socket.destroy();
    });
    socket.on("error", () => {}).once("close", () => resolve(false));
  });
}

const SQLITE_BUSY = 5;

/** The system frees this lock when the process dies, so no stale one can keep the user out. */
function tryLock(folder: string): DatabaseSync | null {
  const lock = new DatabaseSync(join(folder, "instance.lock"));
  try {
    // Without a file for its journal the lock needs no room on the disk.
    lock.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
    return lock;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode !== SQLITE_BUSY) throw error;
    return null;
  }
}

/** How often a start asks, at a tenth of a second, an instance that is just starting or quitting. */
const ATTEMPTS = 100;

/**
 * Makes this process the only one on a data folder until it ends, however it ends. When another one
 * has the folder, that one's `onSecond` is called instead and the answer is false. An instance that is
 * quitting lets `onSecond` fail: the new one then waits for the folder.
 */
export async function claimFolder(folder: string, onSecond: () => unknown): Promise<boolean> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = doorbell(folder);
  let lock = tryLock(folder);
  for (let attempt = 0; !lock; attempt++) {
    if (attempt === ATTEMPTS || (await ring(path))) return false;
    await wait(100);
    lock = tryLock(folder);
  }
  try {
    if (process.platform !== "win32") rmSync(path, { force: true });
  } catch {
    // Another user has taken its name among the temporary files.
  }
  const server = createServer((socket) => {
    socket.on("error", () => {});
    Promise.try(onSecond).then(
      () => socket.end("shown"),
      () => socket.end(),
    );
  });
  await new Promise<void>((resolve) => {
    server.once("error", () => resolve()); // Without its doorbell the program still works.
    server.listen(path, resolve);
  });
  server.unref();
  process.once("exit", () => lock.close());
  return true;
}
