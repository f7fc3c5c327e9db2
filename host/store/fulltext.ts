import type { SqlDatabase, SqlStatement } from "./driver.ts";
import { fullTextTables, type FullTextKind } from "./schema-search.ts";

/** Writes the full-text rows of one kind of item. Callers hold the transaction that keeps both in step. */
export class FullTextIndex {
  readonly #rowOf: SqlStatement<{ row_id: number }>;
  readonly #claimRow: SqlStatement;
  readonly #freeRow: SqlStatement;
  readonly #insert: SqlStatement;
  readonly #delete: SqlStatement;
  readonly #kind: FullTextKind;

  constructor(db: SqlDatabase, kind: FullTextKind) {
    const { table, id } = fullTextTables[kind];
    this.#kind = kind;
    this.#rowOf = db.prepare("SELECT row_id FROM fulltext_rows WHERE kind = ? AND item_id = ?");
    this.#claimRow = db.prepare("INSERT INTO fulltext_rows (kind, item_id) VALUES (?, ?)");
    this.#freeRow = db.prepare("DELETE FROM fulltext_rows WHERE row_id = ?");
    this.#insert = db.prepare(`INSERT INTO ${table} (rowid, ${id}, tokens) VALUES (?, ?, ?)`);
    this.#delete = db.prepare(`DELETE FROM ${table} WHERE rowid = ?`);
  }

  /** Makes the item found by these tokens (see tokenizeForIndex), and by no earlier ones. */
  put(itemId: string, tokens: string): void {
    const existing = this.#rowOf.get(this.#kind, itemId);
    if (existing) this.#delete.run(existing.row_id);
    const row = existing?.row_id ?? this.#claimRow.run(this.#kind, itemId).lastInsertRowid;
    this.#insert.run(row, itemId, tokens);
  }

  /** The item is no longer found. */
  remove(itemId: string): void {
    const existing = this.#rowOf.get(this.#kind, itemId);
    if (!existing) return;
    this.#delete.run(existing.row_id);
    this.#freeRow.run(existing.row_id);
  }
  /** None of the items is found any more. */
  removeMany(itemIds: string[]): void {
    for (const itemId of itemIds) this.remove(itemId);
  }
}
