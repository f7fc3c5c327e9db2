import { readFile } from "node:fs/promises";
import { extname, join, normalize, sep } from "node:path";

const TYPES: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".mjs": "text/javascript; charset=utf-8",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".wasm": "application/wasm",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
};

export interface PageFile {
  type: string;
  body: Buffer;
}

/** Reads the file that an address names below the built page's folder; null when there is none. */
export async function readPageFile(folder: string, address: string): Promise<PageFile | null> {
  try {
    const path = normalize(join(folder, decodeURIComponent(new URL(address).pathname)));
    if (!path.startsWith(normalize(folder) + sep)) return null;
    return { type: TYPES[extname(path)] ?? "application/octet-stream", body: await readFile(path) };
  } catch {
    return null;
  }
}
