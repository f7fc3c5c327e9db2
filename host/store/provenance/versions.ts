import type { MemoryKind } from "#vocabulary";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { json, plain, recordTable } from "../sql/record-table.ts";

/** A memory's row as one revision wrote it. */
export type VersionRecord = {
  versionId: string;
  memoryKind: MemoryKind;
  memoryId: string;
  revision: number;
  projection: Record<string, unknown>;
  derivedFromContribs: string[];
  reason: string;
  createdAt: string;
};

const VERSIONS = recordTable<VersionRecord>("memory_versions", "versionId", {
  versionId: plain,
  memoryKind: plain,
  memoryId: plain,
  revision: plain,
  projection: json({}, "projection_json"),
  derivedFromContribs: json<string[]>([], "derived_from_contribs_json"),
  reason: plain,
  createdAt: plain,
});

/**
 * A version holds the whole row, and with each record that speaks of a memory its row grows. Kept for
 * ever, the versions of something that a thousand records name would take a gigabyte.
 */
const KEPT = 50;

/** The recent history of every memory's row. */
export class SqliteVersionStore {
  readonly #db: SqlDatabase;
  readonly #insert: SqlStatement;
  readonly #forgetOldest: SqlStatement;

  constructor(db: SqlDatabase) {
    this.#db = db;
    this.#insert = db.prepare(VERSIONS.insertSql);
    this.#forgetOldest = db.prepare(
      `DELETE FROM memory_versions WHERE rowid IN (
         SELECT rowid FROM memory_versions WHERE memory_kind = ? AND memory_id = ?
         ORDER BY revision DESC, rowid DESC LIMIT -1 OFFSET ${KEPT}
       )`,
    );
  }

  insert(version: VersionRecord): void {
    this.#db.transaction(() => {
      this.#insert.run(...VERSIONS.toParameters(version));
      this.#forgetOldest.run(version.memoryKind, version.memoryId);
    });
  }

  /** The newest first. */
  list(memoryKind: MemoryKind, memoryId: string, limit = KEPT): VersionRecord[] {
    return this.#db
      .prepare(
        `SELECT * FROM memory_versions WHERE memory_kind = ? AND memory_id = ?
         ORDER BY revision DESC, rowid DESC LIMIT ?`,
      )
      .all(memoryKind, memoryId, Math.max(1, limit))
      .map(VERSIONS.toRecord);
  }

  latest(memoryKind: MemoryKind, memoryId: string): VersionRecord | null {
    return this.list(memoryKind, memoryId, 1)[0] ?? null;
  }
}
