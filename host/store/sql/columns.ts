import type { SqlValue } from "./driver.ts";

/** Reads a JSON column; empty or damaged text reads as the fallback. */
export function parseJson<T>(raw: SqlValue | undefined, fallback: T): T {
  if (typeof raw !== "string" || raw === "") return fallback;
  try {
    return JSON.parse(raw) as T;
  } catch {
    return fallback;
  }
}

/** The same for a list; any other value reads as an empty one. */
export function parseList(raw: SqlValue | undefined): unknown[] {
  const value = parseJson<unknown>(raw, []);
  return Array.isArray(value) ? value : [];
}

export function toJson(value: unknown): string {
  return JSON.stringify(value) ?? "null";
}

export function toBool(value: unknown): boolean {
  return value === 1 || value === true;
}

export function fromBool(value: boolean | undefined): 0 | 1 {
  return value ? 1 : 0;
}

/** The inside of an IN list for `count` values; without values it matches no row. */
export function placeholders(count: number): string {
  return count > 0 ? Array(count).fill("?").join(",") : "NULL";
}

/** A name that was read from a library, fit to stand in SQL: a restored library comes from outside. */
export function quoted(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
