import type { SqlDatabase } from "./driver.ts";
import { openDb } from "./open.ts";

/** An empty library in memory, as a bare connection: for tests of single stores. */
export function openTestDatabase(): SqlDatabase {
  return openDb(":memory:");
}
