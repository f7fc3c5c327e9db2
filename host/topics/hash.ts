import { sha256 } from "#store";

/** The digest of a value's JSON text. Unlike with `fingerprintOf`, the order of its keys counts. */
export function hash(value: unknown): string {
  return sha256(JSON.stringify(value));
}

/** An id that is the same whenever it is derived from the same value. */
export function derivedId(prefix: string, value: unknown): string {
  return `${prefix}_${hash(value).slice(0, 24)}`;
}
