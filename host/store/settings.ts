import { parseJson, toJson } from "./sql/columns.ts";
import type { SqlDatabase, SqlStatement } from "./sql/driver.ts";
import { nowIso } from "./ids.ts";
import type { SettingKey } from "./setting-keys.ts";

/** Holds for the settings whose key begins with `@prefix`. */
export const HAS_PREFIX = "key >= @prefix AND key < @prefix || char(0x10FFFF)";

type SettingRow = { key: SettingKey; value: string };

/** Settings and small states of many features: one JSON value per key; `setting-keys.ts` lists them. */
export class SqliteSettingsStore {
  readonly #get: SqlStatement<SettingRow>;
  readonly #set: SqlStatement;
  readonly #delete: SqlStatement;
  readonly #all: SqlStatement<SettingRow>;
  readonly #range: SqlStatement<SettingRow>;
  readonly #keys: SqlStatement<Pick<SettingRow, "key">>;

  constructor(db: SqlDatabase) {
    this.#get = db.prepare("SELECT key, value FROM settings WHERE key = ?");
    this.#set = db.prepare(`
      INSERT INTO settings (key, value, updated_at) VALUES (?, ?, ?)
      ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`);
    this.#delete = db.prepare("DELETE FROM settings WHERE key = ?");
    this.#all = db.prepare("SELECT key, value FROM settings");
    this.#range = db.prepare(`
      SELECT key, value FROM settings WHERE ${HAS_PREFIX} AND instr(value, @containing) ORDER BY key`);
    this.#keys = db.prepare(`SELECT key FROM settings WHERE ${HAS_PREFIX}`);
  }

  /** Null when the key is missing. */
  get(key: SettingKey): unknown {
    return parseJson<unknown>(this.getJson(key), null);
  }

  set(key: SettingKey, value: unknown): void {
    this.setJson(key, toJson(value));
  }

  /** A value as it is stored, for one so large that another thread parses and writes its JSON. */
  getJson(key: SettingKey): string | undefined {
    return this.#get.get(key)?.value;
  }

  setJson(key: SettingKey, json: string): void {
    this.#set.run(key, json, nowIso());
  }

  delete(key: SettingKey): void {
    this.#delete.run(key);
  }

  all(): Record<string, unknown> {
    return Object.fromEntries(this.#all.all().map(parsed));
  }

  /** Every setting whose key begins with the prefix, in the order of the keys; or only those whose JSON holds a text. */
  withPrefix(prefix: SettingKey, containing = ""): Map<SettingKey, unknown> {
    return new Map(this.#range.all({ prefix, containing }).map(parsed));
  }

  /** The rest of each key that begins with the prefix, without reading the values. */
  idsUnder(prefix: SettingKey): string[] {
    return this.#keys.all({ prefix }).map(({ key }) => key.slice(prefix.length));
  }
}

function parsed({ key, value }: SettingRow): [key: SettingKey, value: unknown] {
  return [key, parseJson<unknown>(value, null)];
}
