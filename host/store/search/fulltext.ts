import { LISTED } from "../sql/conditions.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { fullTextTables, type FullTextKind } from "../schema/schema-search.ts";

// Every write adds a segment to the index, and segments must be merged for search to stay fast. FTS5's own
// merging comes in bursts that grow with each erasure, until one holds a commit for a third of a second.
// So it is switched off, and the writer merges in small portions.

/** About so many characters of tokens fill a page of the index. */
const PAGE_CHARACTERS = 4000;
/** After about so many pages were written, segments are merged. */
const PAGES_BETWEEN_MERGES = 24;
/** The most pages that one merge writes. A page is merged again at each level of the index. */
const MERGED_PAGES = 128;

/** Writes the full-text rows of one kind of item. Callers hold the transaction that keeps both in step. */
export class FullTextIndex {
  readonly #rowOf: SqlStatement<{ row_id: number }>;
  readonly #claimRow: SqlStatement;
  readonly #leaveRows: SqlStatement;
  readonly #tokensIn: SqlStatement<{ tokens: string }>;
  readonly #insert: SqlStatement;
  readonly #delete: SqlStatement;
  readonly #forgetRow: SqlStatement;
  readonly #merge: SqlStatement;
  readonly #kind: FullTextKind;
  #unmergedPages = 0;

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
    this.#forgetRow = db.prepare("DELETE FROM fulltext_rows WHERE row_id = ?");
    this.#merge = db.prepare(`INSERT INTO ${table} (${table}, rank) VALUES ('merge', ?)`);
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
    this.#noteWritten(tokens);
  }

  has(itemId: string): boolean {
    return this.#rowOf.get(this.#kind, itemId) !== null;
  }

  /** None of the items is found any more. Their words stay in the file until they are erased (see erasure.ts). */
  remove(itemIds: readonly string[]): void {
    this.#leaveRows.run(this.#kind, JSON.stringify(itemIds));
  }

  /** Deletes a row whose item was removed. */
  deleteRow(row: number): void {
    const tokens = this.#tokensIn.get(row)?.tokens ?? "";
    this.#delete.run(row);
    this.#forgetRow.run(row);
    this.#noteWritten(tokens);
  }

  /** Merges about so many pages, if there are enough segments. A negative number begins to merge them all. */
  merge(pages: number): void {
    this.#merge.run(pages);
  }

  #noteWritten(tokens: string): void {
    this.#unmergedPages += 1 + tokens.length / PAGE_CHARACTERS;
    if (this.#unmergedPages < PAGES_BETWEEN_MERGES) return;
    this.#unmergedPages = 0;
    this.merge(MERGED_PAGES);
  }
}
