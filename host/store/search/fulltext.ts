import { LISTED } from "../sql/conditions.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { fullTextTables, type FullTextKind } from "../schema/schema-search.ts";

/** Writes the full-text rows of one kind of item. Callers hold the transaction that keeps both in step. */
export class FullTextIndex {
  readonly #rowOf: SqlStatement<{ row_id: number }>;
  readonly #claimRow: SqlStatement;
  readonly #leaveRows: SqlStatement;
  readonly #tokensIn: SqlStatement<{ tokens: string }>;
  readonly #insert: SqlStatement;
  readonly #delete: SqlStatement;
  readonly #kind: FullTextKind;

  constructor(db: SqlDatabase, kind: FullTextKind) {
    const { table, id } = fullTextTables[kind];
    this.#kind = kind;
    this.#rowOf = db.prepare("SELECT row_id FROM fulltext_rows WHERE kind = ? AND item_id = ?");
    this.#claimRow = db.prepare(
      "INSERT INTO fulltext_rows (kind, item_id, source_id) VALUES (?, ?, ?)",
    );
    this.#leaveRows = db.prepare(
      `UPDATE fulltext_rows SET item_id = NULL, source_id = NULL WHERE kind = ? AND item_id IN ${LISTED}`,
    );
    this.#tokensIn = db.prepare(`SELECT tokens FROM ${table} WHERE rowid = ?`);
    this.#insert = db.prepare(`INSERT INTO ${table} (rowid, ${id}, tokens) VALUES (?, ?, ?)`);
    this.#delete = db.prepare(`DELETE FROM ${table} WHERE rowid = ?`);
  }

  /**
   * Makes the item found by these tokens (see tokenizeForIndex), and by no earlier ones. Taking old
   * tokens out is what costs most, so unchanged ones stay.
   */
  put(itemId: string, tokens: string, sourceId: string | null = null): void {
    const existing = this.#rowOf.get(this.#kind, itemId);
    if (existing) {
      if (this.#tokensIn.get(existing.row_id)?.tokens === tokens) return;
      this.#delete.run(existing.row_id);
    }
    const row =
      existing?.row_id ?? this.#claimRow.run(this.#kind, itemId, sourceId).lastInsertRowid;
    this.#insert.run(row, itemId, tokens);
  }

  has(itemId: string): boolean {
    return this.#rowOf.get(this.#kind, itemId) !== null;
  }

  /** None of the items is found any more. Their words stay in the file until they are erased (see erasure.ts). */
  remove(itemIds: readonly string[]): void {
    this.#leaveRows.run(this.#kind, JSON.stringify(itemIds));
  }
}
