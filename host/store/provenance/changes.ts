import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { json, plain, recordTable } from "../sql/record-table.ts";

/** What one memory transaction touched; each id stands once. */
export type ChangedIds = {
  nodeIds: string[];
  edgeIds: string[];
  eventIds: string[];
  chunkIds: string[];
  evidenceIds: string[];
  sourceIds: string[];
};

export type ChangeRecord = { revision: number; changed: ChangedIds; reason: string; at: string };

export function emptyChanged(): ChangedIds {
  return {
    nodeIds: [],
    edgeIds: [],
    eventIds: [],
    chunkIds: [],
    evidenceIds: [],
    sourceIds: [],
  };
}

/** How many revisions the log keeps. */
const KEPT_REVISIONS = 500;

const CHANGES = recordTable<ChangeRecord>("memory_changes", "revision", {
  revision: plain,
  changed: json(emptyChanged(), "changed_json"),
  reason: plain,
  at: plain,
});

/** The library's revision, and what the latest revisions changed, for readers that catch up. */
export class SqliteChangeStore {
  readonly #db: SqlDatabase;
  readonly #revision: SqlStatement<{ value: string }>;

  constructor(db: SqlDatabase) {
    this.#db = db;
    this.#revision = db.prepare("SELECT value FROM meta WHERE key = 'memory_revision'");
  }

  currentRevision(): number {
    const revision = Number(this.#revision.get()?.value);
    return Number.isNaN(revision) ? 0 : revision;
  }

  /** Raises the revision by one, logs what it changed and returns it. */
  bump(changed: ChangedIds, reason: string, at: string): number {
    return this.#db.transaction(() => {
      const revision = this.currentRevision() + 1;
      this.#db
        .prepare(
          `INSERT INTO meta (key, value) VALUES ('memory_revision', ?)
           ON CONFLICT (key) DO UPDATE SET value = excluded.value`,
        )
        .run(String(revision));
      this.#db
        .prepare(CHANGES.insertSql)
        .run(...CHANGES.toParameters({ revision, changed, reason, at }));
      this.#db
        .prepare("DELETE FROM memory_changes WHERE revision <= ?")
        .run(revision - KEPT_REVISIONS);
      return revision;
    });
  }

  /**
   * The changes after a revision. The log holds only the latest ones: a reader has missed some when the
   * first isn't the revision after its own.
   */
  listSince(revision: number): ChangeRecord[] {
    return this.#db
      .prepare("SELECT * FROM memory_changes WHERE revision > ? ORDER BY revision")
      .all(revision)
      .map(CHANGES.toRecord);
  }
}
