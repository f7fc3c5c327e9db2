import type { SqlDatabase, SqlStatement } from "./driver.ts";
import { fullTextTables, type FullTextKind } from "./schema-search.ts";

/** Writes the full-text rows of one kind of item. Callers hold the transaction that keeps both in step. */
export class FullTextIndex {
  readonly #rowOf: SqlStatement<{ row_id: number }>;
  readonly #claimRow: SqlStatement;
  readonly #freeRow: SqlStatement;
  readonly #tokensIn: SqlStatement<{ tokens: string }>;
  readonly #insert: SqlStatement;
  readonly #delete: SqlStatement;
  readonly #setSecureDelete: SqlStatement;
  readonly #kind: FullTextKind;

  constructor(db: SqlDatabase, kind: FullTextKind) {
    const { table, id } = fullTextTables[kind];
    this.#kind = kind;
    this.#rowOf = db.prepare("SELECT row_id FROM fulltext_rows WHERE kind = ? AND item_id = ?");
    this.#claimRow = db.prepare(
      "INSERT INTO fulltext_rows (kind, item_id, source_id) VALUES (?, ?, ?)",
    );
    this.#freeRow = db.prepare("DELETE FROM fulltext_rows WHERE row_id = ?");
    this.#tokensIn = db.prepare(`SELECT tokens FROM ${table} WHERE rowid = ?`);
    this.#insert = db.prepare(`INSERT INTO ${table} (rowid, ${id}, tokens) VALUES (?, ?, ?)`);
    this.#delete = db.prepare(`DELETE FROM ${table} WHERE rowid = ?`);
    this.#setSecureDelete = db.prepare(
      `INSERT INTO ${table} (${table}, rank) VALUES ('secure-delete', ?)`,
    );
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

  /** The item is no longer found. */
  remove(itemId: string): void {
    const existing = this.#rowOf.get(this.#kind, itemId);
    if (!existing) return;
    this.#delete.run(existing.row_id);
    this.#freeRow.run(existing.row_id);
  }

  /**
   * None of the items is found any more. Fast with any number of them, because their words leave the
   * file only with the compaction that follows every deletion of records.
   */
  removeMany(itemIds: string[]): void {
    this.#setSecureDelete.run(0n);
    try {
      for (const itemId of itemIds) this.remove(itemId);
    } finally {
      this.#setSecureDelete.run(1n);
    }
  }
}
