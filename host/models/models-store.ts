import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { parseObject } from "#text";
import type { ModelsStoreEntry } from "./client.ts";

/** The last known models of each vendor, so that its menu is complete before the first request. */
export class FileModelsStore {
  readonly #path: string;
  #entries: Map<string, ModelsStoreEntry> | undefined;

  constructor(path: string) {
    this.#path = path;
  }

  async read(key: string): Promise<ModelsStoreEntry | undefined> {
    return this.#load().get(key);
  }

  async write(key: string, entry: ModelsStoreEntry): Promise<void> {
    this.#load().set(key, entry);
    this.#save();
  }

  async delete(key: string): Promise<void> {
    if (this.#load().delete(key)) this.#save();
  }

  #load(): Map<string, ModelsStoreEntry> {
    return (this.#entries ??= new Map(Object.entries(readEntries(this.#path))));
  }

  /** Written in place: a file lost in a power cut is fetched again. */
  #save(): void {
    mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 });
    const table = Object.fromEntries(this.#load());
    writeFileSync(this.#path, `${JSON.stringify(table, null, 2)}\n`, { mode: 0o600 });
  }
}

function readEntries(path: string): Record<string, ModelsStoreEntry> {
  try {
    return (parseObject(readFileSync(path, "utf8")) ?? {}) as Record<string, ModelsStoreEntry>;
  } catch {
    return {};
  }
}
