import type { ChunkAnchor, Coverage } from "../records/source-records.ts";
import { parseJson, toJson } from "../sql/columns.ts";
import type { SqlDatabase } from "../sql/driver.ts";

/**
 * Changes a heading or a speaker of a record in the anchors of its chunks, and in the keys by which coverage
 * names them.
 */
export function replaceHeading(db: SqlDatabase, sourceId: string, from: string, to: string): void {
  const inKey = (key: string) =>
    key.replace(/(?<=^para:).*(?=#\d+$)/s, (headings) => headings.split(from).join(to));

  function rewrite<Value>(table: string, column: string, changed: (value: Value) => Value): void {
    const rows = db.prepare<{ id: number; text: string }>(
      `SELECT rowid AS id, ${column} AS text FROM ${table} WHERE source_id = ?`,
    );
    const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`);
    for (const { id, text } of rows.all(sourceId)) {
      const after = toJson(changed(parseJson(text, {} as Value)));
      if (after !== text) update.run(after, id);
    }
  }

  rewrite<ChunkAnchor>("source_chunks", "anchor", (anchor) => ({
    ...anchor,
    ...(anchor.path && { path: anchor.path.map((title) => (title === from ? to : title)) }),
    ...(anchor.speaker === from && { speaker: to }),
    ...(anchor.key && { key: inKey(anchor.key) }),
  }));
  for (const table of ["sources", "extraction_runs", "memory_contributions"]) {
    rewrite<Partial<Coverage>>(table, "coverage_json", (coverage) => ({
      ...coverage,
      ...(coverage.anchors && { anchors: coverage.anchors.map(inKey) }),
    }));
  }
}
