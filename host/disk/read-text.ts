import { readFileSync } from "node:fs";

/** A small file's text; null when there is no such file. Any other failure says nothing of its content, and is thrown. */
export function readTextIfPresent(path: string): string | null {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}
