import { readFileSync } from "node:fs";

/** A small file's text; null when there is no such file. Any other failure says nothing of its content, and is thrown. */
export function readTextIfPresent(path: string): string | null {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    // Node names the file only where opening it failed, not where reading it did.
    if (error instanceof Error && !error.message.includes(path)) error.message += ` '${path}'`;
    throw error;
  }
}
