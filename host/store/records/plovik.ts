import type { PlovikImportReceipt, PlovikMeetingPackage } from "#api";
import { toJson } from "../sql/columns.ts";
import type { SqlDatabase } from "../sql/driver.ts";

/** Where a delivered meeting stands. Revisions are named by their 64-digit ids. */
export type PlovikMeetingState = {
  /** The conversation record that holds the meeting. */
  sourceId: string;
  sourceNamespace: string;
  ownerId: string;
  meetingId: string;
  /** The highest delivery sequence seen, as decimal text. */
  latestSequence: string;
  /** The revision whose transcript is the record's text. */
  activeRevision: string;
  /** The latest revision whose title and summary fit that text. */
  materialsRevision: string;
  /** Title and time of that revision: a list of meetings reads no transcript. */
  title: string | null;
  recordedAt: string;
  /** A newer revision with another transcript, which waits for the user. */
  pendingRevision: string | null;
  runId: string;
};

/** One revision as it was received; never changed afterwards. */
export type PlovikRevisionRecord = {
  sourceId: string;
  revision: string;
  contentHash: string;
  /** Over the transcript and its speakers only. */
  transcriptHash: string;
  snapshot: PlovikMeetingPackage;
  receipt: PlovikImportReceipt;
};

const tables = `
CREATE TABLE IF NOT EXISTS plovik_meetings (
  source_id TEXT PRIMARY KEY REFERENCES sources (source_id) ON DELETE CASCADE,
  namespace TEXT NOT NULL,
  owner_id TEXT NOT NULL,
  meeting_id TEXT NOT NULL,
  state_json TEXT NOT NULL,
  UNIQUE (namespace, owner_id, meeting_id)
);
CREATE TABLE IF NOT EXISTS plovik_revisions (
  source_id TEXT NOT NULL REFERENCES plovik_meetings (source_id) ON DELETE CASCADE,
  revision TEXT NOT NULL,
  value_json TEXT NOT NULL,
  PRIMARY KEY (source_id, revision)
);`;

/** Meetings that the Plovik service delivered, each with every revision received. */
export class SqlitePlovikStore {
  readonly #db: SqlDatabase;

  constructor(db: SqlDatabase) {
    db.exec(tables);
    this.#db = db;
  }

  find(namespace: string, ownerId: string, meetingId: string): PlovikMeetingState | null {
    return (
      this.#states(
        "WHERE namespace = ? AND owner_id = ? AND meeting_id = ?",
        namespace,
        ownerId,
        meetingId,
      )[0] ?? null
    );
  }

  get(sourceId: string): PlovikMeetingState | null {
    return this.#states("WHERE source_id = ?", sourceId)[0] ?? null;
  }

  /** Newest first. */
  list(): PlovikMeetingState[] {
    return this.#states("ORDER BY rowid DESC");
  }

  /** The identity of a meeting stays the one of its first state. */
  put(state: PlovikMeetingState): void {
    this.#db
      .prepare(
        `INSERT INTO plovik_meetings (source_id, namespace, owner_id, meeting_id, state_json)
         VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (source_id) DO UPDATE SET state_json = excluded.state_json`,
      )
      .run(state.sourceId, state.sourceNamespace, state.ownerId, state.meetingId, toJson(state));
  }

  revision(sourceId: string, revision: string): PlovikRevisionRecord | null {
    return this.#revisions("WHERE source_id = ? AND revision = ?", sourceId, revision)[0] ?? null;
  }

  revisions(sourceId: string): PlovikRevisionRecord[] {
    return this.#revisions("WHERE source_id = ?", sourceId);
  }

  /** Fails for a revision that is already there. */
  insertRevision(value: PlovikRevisionRecord): void {
    this.#db
      .prepare("INSERT INTO plovik_revisions (source_id, revision, value_json) VALUES (?, ?, ?)")
      .run(value.sourceId, value.revision, toJson(value));
  }

  #states(which: string, ...values: string[]): PlovikMeetingState[] {
    return this.#db
      .prepare<{ json: string }>(`SELECT state_json AS json FROM plovik_meetings ${which}`)
      .all(...values)
      .map(({ json }) => JSON.parse(json) as PlovikMeetingState);
  }

  #revisions(which: string, ...values: string[]): PlovikRevisionRecord[] {
    return this.#db
      .prepare<{ json: string }>(`SELECT value_json AS json FROM plovik_revisions ${which}`)
      .all(...values)
      .map(({ json }) => JSON.parse(json) as PlovikRevisionRecord);
  }
}
