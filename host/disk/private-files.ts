import { chmodSync, mkdirSync, writeFileSync } from "node:fs";

// What the library keeps is one person's: nobody else on the computer may read it.

/** Creates a folder and its missing parents for the user alone; existing ones keep their modes. */
export function mkdirPrivate(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
}

/** An existing file keeps its mode: write a new one and rename it. */
export function writeFilePrivate(file: string, content: string | Uint8Array): void {
  writeFileSync(file, content, { mode: 0o600 });
}

/** Takes a file from everyone else. A missing file is fine, and a failure only worth a warning. */
export function chmodPrivate(file: string): void {
  if (process.platform === "win32" || file === "" || file === ":memory:") return;
  try {
    chmodSync(file, 0o600);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return;
    console.warn(`[perms] ${file} stays readable for others:`, error);
  }
}

/** The library file and the two that SQLite keeps beside it. */
export function libraryFiles(path: string): string[] {
  return [path, `${path}-wal`, `${path}-shm`];
}

export function chmodSqlitePrivate(path: string): void {
  if (path === "" || path === ":memory:") return;
  for (const file of libraryFiles(path)) chmodPrivate(file);
}
