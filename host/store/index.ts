export { fromBool, parseJson, placeholders, toBool, toJson } from "./columns.ts";
export { openDatabase } from "./driver.ts";
export type {
  SqlDatabase,
  SqlInput,
  SqlParameters,
  SqlRow,
  SqlStatement,
  SqlValue,
  Synchronous,
} from "./driver.ts";
export { deriveRelationId, newId, nowIso, shortHash } from "./ids.ts";
