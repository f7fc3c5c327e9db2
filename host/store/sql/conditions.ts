import type { SqlInput } from "./driver.ts";

/** Conditions joined with AND, each with the values of its own parameters. */
export class Conditions {
  readonly parameters: SqlInput[] = [];
  readonly #parts: string[] = [];

  add(condition: string, ...parameters: SqlInput[]): this {
    this.#parts.push(condition);
    this.parameters.push(...parameters);
    return this;
  }

  /** Without any condition every row fits. */
  get sql(): string {
    return this.#parts.join(" AND ") || "TRUE";
  }
}

/** A list of any length as one parameter: `column IN ${LISTED}`, bound to its JSON text. */
export const LISTED = "(SELECT value FROM json_each(?))";

/** A page's length as SQLite takes it: a whole number from 1 to `most`. */
export function pageLimit(limit: number, most: number): number {
  return Math.min(Math.max(Math.trunc(limit) || 1, 1), most);
}
