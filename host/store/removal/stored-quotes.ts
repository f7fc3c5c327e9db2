import { parseJson, toJson } from "../sql/columns.ts";
import { holdsQuotes } from "../schema/schema-check.ts";
import type { SqlDatabase } from "../sql/driver.ts";

/** Under these names JSON columns hold the words of a record. */
const QUOTE_FIELDS: ReadonlySet<string> = new Set([
  "quote",
  "exampleSpan",
  "answerQuote",
  "userQuote",
]);

/** A quotation with its place in a chunk, as staged results and recorded operations keep it. */
export type PlacedQuote = { chunkId: string; span: [start: number, end: number]; quote: string };

export type QuoteChange = {
  /** The words that stand for a quotation from now on. */
  words(quote: string): string;
  /** Where a quotation stands from now on, and its words, which have been through `words`. */
  placed?(quote: PlacedQuote): PlacedQuote;
};

/** The value with every quotation in it changed, at any depth. */
export function changeQuotes<T>(value: T, change: QuoteChange): T {
  if (Array.isArray(value)) return value.map((inner) => changeQuotes(inner, change)) as T;
  if (typeof value !== "object" || value === null) return value;
  const changed = Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [
      name,
      QUOTE_FIELDS.has(name) && typeof inner === "string"
        ? change.words(inner)
        : changeQuotes(inner, change),
    ]),
  );
  return (isPlaced(changed) ? { ...changed, ...change.placed?.(changed) } : changed) as T;
}

function isPlaced(value: object): value is PlacedQuote {
  const { chunkId, span, quote } = value as Partial<PlacedQuote>;
  return typeof chunkId === "string" && Array.isArray(span) && typeof quote === "string";
}

/** Where quotations of a record are stored besides the evidence that has a place in its text. */
const HOLDERS = [
  {
    table: "extraction_windows",
    columns: ["staged_json"],
    where: "run_id IN (SELECT run_id FROM extraction_runs WHERE source_id = @sourceId)",
  },
  { table: "memory_contributions", columns: ["assertion_json"], where: "source_id = @sourceId" },
  { table: "dictionary_source_states", columns: ["entry_json"], where: "source_id = @sourceId" },
  {
    table: "operation_snapshots",
    columns: ["before_state", "after_state"],
    where: `EXISTS (SELECT 1 FROM json_each(targets) AS target JOIN memory_evidence
      ON evidence_id = target.value WHERE source_id = @sourceId)
      OR after_state ->> 'sourceId' = @sourceId`,
  },
  {
    table: "memory_versions",
    columns: ["projection_json"],
    where: `${holdsQuotes("projection_json")} AND (memory_kind, memory_id) IN (
      SELECT memory_kind, memory_id FROM memory_contributions WHERE source_id = @sourceId)`,
  },
  {
    table: "user_dictionary",
    columns: ["example_span"],
    where: "confirmed_from = @sourceId",
    isText: true,
  },
  {
    table: "memory_evidence",
    columns: ["quote"],
    where: "source_id = @sourceId AND chunk_id IS NULL",
    isText: true,
  },
] as const;

/** Changes every stored quotation of a record, except for evidence that has a place in its text. */
export function changeStoredQuotes(db: SqlDatabase, sourceId: string, change: QuoteChange): void {
  for (const { table, columns, where, ...holder } of HOLDERS) {
    const changed = (text: string) =>
      "isText" in holder ? change.words(text) : toJson(changeQuotes(parseJson(text, null), change));
    for (const column of columns) {
      const rows = db
        .prepare<{ id: number; text: string }>(
          `SELECT rowid AS id, ${column} AS text FROM ${table}
           WHERE ${column} IS NOT NULL AND (${where})`,
        )
        .all({ sourceId });
      const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`);
      for (const { id, text } of rows) {
        const after = changed(text);
        if (after !== text) update.run(after, id);
      }
    }
  }
}
