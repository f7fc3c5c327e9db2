import { RunStatus } from "#vocabulary";
import { toJson } from "../sql/columns.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { LOCAL_IDS, RUNS, VERIFICATIONS, WINDOWS } from "./run-records.ts";
import type { LocalIdRecord, RunRecord, VerificationRecord, WindowRecord } from "./run-records.ts";
import { among } from "../schema/schema-check.ts";
import { PARTIAL_TABLE } from "../schema/schema-records.ts";

/** "done" windows have the model's answer, "published" ones are memories too. */
export type WindowCounts = { done: number; published: number; failed: number; total: number };

/** A part of the library, as a reader sees it. */
export type CoverageScope = {
  /** Only these sources; an absent or empty list means all. */
  sourceIds?: readonly string[] | undefined;
  except: readonly string[];
  /** Without sources that are marked as sensitive. */
  withoutSensitive: boolean;
};

/**
 * The sources whose latest run is not done, or that have none. Nearly always every source has a run:
 * comparing two counts first spares looking at each.
 */
const UNFINISHED = `
  SELECT source_id FROM (
      SELECT 1 WHERE (SELECT count(*) FROM sources) > (SELECT count(DISTINCT source_id) FROM extraction_runs)
    ) CROSS JOIN sources
    WHERE NOT EXISTS (SELECT 1 FROM extraction_runs WHERE source_id = sources.source_id)
  UNION ALL SELECT source_id FROM extraction_runs AS run
    WHERE status IN ${among(RunStatus.filter((status) => status !== "done"))} AND rowid = (
      SELECT rowid FROM extraction_runs WHERE source_id = run.source_id
      ORDER BY created_at DESC, rowid DESC LIMIT 1
    )`;

/** The ledger of extraction. It keeps what it is told; the run state machine decides. */
export class SqliteRunStore {
  readonly #db: SqlDatabase;
  readonly #insertLocalId: SqlStatement;
  readonly #lookupLocalId: SqlStatement;

  constructor(db: SqlDatabase) {
    this.#db = db;
    this.#insertLocalId = db.prepare(`${LOCAL_IDS.insertSql} ON CONFLICT DO NOTHING`);
    this.#lookupLocalId = db.prepare(
      "SELECT * FROM run_local_ids WHERE run_id = ? AND window_idx = ? AND local_id = ?",
    );
  }

  insertRun(run: RunRecord): void {
    this.#db.prepare(RUNS.insertSql).run(...RUNS.toParameters(run));
  }

  getRun(runId: string): RunRecord | null {
    const row = this.#db.prepare("SELECT * FROM extraction_runs WHERE run_id = ?").get(runId);
    return row && RUNS.toRecord(row);
  }

  /** Each given field replaces the stored one whole, `params` and `coverage` too. */
  updateRun(runId: string, patch: Partial<RunRecord>): void {
    RUNS.update(this.#db, runId, { ...patch, runId: undefined, createdAt: undefined });
  }

  listRunsBySource(sourceId: string): RunRecord[] {
    return this.#db
      .prepare("SELECT * FROM extraction_runs WHERE source_id = ? ORDER BY created_at, rowid")
      .all(sourceId)
      .map(RUNS.toRecord);
  }

  /** In the order of creation, also within one millisecond: later records see what earlier ones left. */
  listRunsByStatus(statuses: readonly RunStatus[]): RunRecord[] {
    return this.#db
      .prepare(
        `SELECT * FROM extraction_runs WHERE status IN (SELECT value FROM json_each(?))
         ORDER BY created_at, rowid`,
      )
      .all(toJson(statuses))
      .map(RUNS.toRecord);
  }

  countByStatus(statuses: readonly RunStatus[]): number {
    return this.#db
      .prepare<{ total: number }>(
        `SELECT count(*) AS total FROM extraction_runs
         WHERE status IN (SELECT value FROM json_each(?))`,
      )
      .get(toJson(statuses))!.total;
  }

  latestRun(sourceId: string): RunRecord | null {
    const row = this.#db
      .prepare(
        `SELECT * FROM extraction_runs WHERE source_id = ?
         ORDER BY created_at DESC, rowid DESC LIMIT 1`,
      )
      .get(sourceId);
    return row && RUNS.toRecord(row);
  }

  /** The latest run of each source; a source without runs is left out. */
  latestRuns(sourceIds: readonly string[]): Map<string, RunRecord> {
    const runs = RUNS.select(
      this.#db,
      `WHERE rowid IN (
         SELECT (SELECT rowid FROM extraction_runs WHERE source_id = wanted.value
                 ORDER BY created_at DESC, rowid DESC LIMIT 1)
         FROM json_each(?) AS wanted
       )`,
      toJson(sourceIds),
    );
    return new Map(runs.map((run) => [run.sourceId, run]));
  }

  /** The sources of the whole library whose latest run is not done, or that have none. */
  unfinishedSourceIds(): Set<string> {
    const rows = this.#db.prepare<{ source_id: string }>(UNFINISHED).all();
    return new Set(rows.map((row) => row.source_id));
  }

  /** How many sources have still to be read, and how many are tables of which only the head was. */
  coverage(scope: CoverageScope): { unfinished: number; partialTables: number } {
    const sourceIds = scope.sourceIds?.length ? toJson(scope.sourceIds) : null;
    const inScope = `(@sourceIds IS NULL OR source_id IN (SELECT value FROM json_each(@sourceIds)))
      AND source_id NOT IN (SELECT value FROM json_each(@except))
      AND (NOT @withoutSensitive OR json_array_length(sensitive_flags) = 0)`;
    return this.#db
      .prepare<{ unfinished: number; partialTables: number }>(
        `SELECT
           (SELECT count(*) FROM (${UNFINISHED}) JOIN sources USING (source_id)
             WHERE ${inScope}) AS unfinished,
           (SELECT count(*) FROM sources WHERE ${PARTIAL_TABLE} AND ${inScope}) AS partialTables`,
      )
      .get({
        sourceIds,
        except: toJson(scope.except),
        withoutSensitive: Number(scope.withoutSensitive),
      })!;
  }

  upsertWindow(window: WindowRecord): void {
    this.#db
      .prepare(
        `${WINDOWS.insertSql} ON CONFLICT (run_id, idx) DO UPDATE SET
           chunk_ids_json = excluded.chunk_ids_json, status = excluded.status,
           staged_json = excluded.staged_json, error = excluded.error,
           published_at = excluded.published_at`,
      )
      .run(...WINDOWS.toParameters(window));
  }

  getWindow(runId: string, idx: number): WindowRecord | null {
    const row = this.#db
      .prepare("SELECT * FROM extraction_windows WHERE run_id = ? AND idx = ?")
      .get(runId, idx);
    return row && WINDOWS.toRecord(row);
  }

  listWindows(runId: string): WindowRecord[] {
    return this.#db
      .prepare("SELECT * FROM extraction_windows WHERE run_id = ? ORDER BY idx")
      .all(runId)
      .map(WINDOWS.toRecord);
  }

  /** How far each run is, without reading what its windows hold; a run without windows is left out. */
  countWindows(runIds: readonly string[]): Map<string, WindowCounts> {
    const rows = this.#db
      .prepare<WindowCounts & { run_id: string }>(
        `SELECT run_id, SUM(status IN ('staged', 'published')) AS done,
           SUM(status = 'published') AS published, SUM(status = 'failed') AS failed,
           COUNT(*) AS total
         FROM extraction_windows WHERE run_id IN (SELECT value FROM json_each(?)) GROUP BY run_id`,
      )
      .all(toJson(runIds));
    return new Map(rows.map(({ run_id, ...counts }) => [run_id, counts]));
  }

  /** Drops the windows from this index on: a shorter plan must leave none of the longer one behind. */
  deleteWindowsFrom(runId: string, idx: number): void {
    this.#db
      .prepare("DELETE FROM extraction_windows WHERE run_id = ? AND idx >= ?")
      .run(runId, idx);
  }

  insertVerification(verification: VerificationRecord): void {
    this.#db.prepare(VERIFICATIONS.insertSql).run(...VERIFICATIONS.toParameters(verification));
  }

  listVerifications(runId: string): VerificationRecord[] {
    return this.#db
      .prepare(
        `SELECT * FROM extraction_verifications WHERE run_id = ?
         ORDER BY window_idx, created_at, rowid`,
      )
      .all(runId)
      .map(VERIFICATIONS.toRecord);
  }

  /** The latest judgement of this very result, so that no verifier is asked twice. */
  findVerification(
    runId: string,
    windowIdx: number,
    resultHash: string,
  ): VerificationRecord | null {
    const row = this.#db
      .prepare(
        `SELECT * FROM extraction_verifications
         WHERE run_id = ? AND window_idx = ? AND result_hash = ?
         ORDER BY created_at DESC, rowid DESC LIMIT 1`,
      )
      .get(runId, windowIdx, resultHash);
    return row && VERIFICATIONS.toRecord(row);
  }

  /** The first binding of a local id stays. */
  insertLocalId(binding: LocalIdRecord): void {
    this.#insertLocalId.run(...LOCAL_IDS.toParameters(binding));
  }

  lookupLocalId(runId: string, windowIdx: number, localId: string): LocalIdRecord | null {
    const row = this.#lookupLocalId.get(runId, windowIdx, localId);
    return row && LOCAL_IDS.toRecord(row);
  }

  listLocalIds(runId: string): LocalIdRecord[] {
    return this.#db
      .prepare("SELECT * FROM run_local_ids WHERE run_id = ?")
      .all(runId)
      .map(LOCAL_IDS.toRecord);
  }

  /** Lets a replayed window of any run find the node that a merge kept. */
  repointNode(droppedNodeId: string, keptNodeId: string): void {
    this.#db
      .prepare(
        "UPDATE run_local_ids SET memory_id = ? WHERE memory_kind = 'node' AND memory_id = ?",
      )
      .run(keptNodeId, droppedNodeId);
  }
}
