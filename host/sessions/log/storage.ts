import { namingDamage } from "#disk";
import {
  SessionHeader,
  parseStoredEventBody,
  type EventBody,
  type EventBodyInput,
  type RunStatus,
  type SessionEvent,
  type SessionId,
} from "#harness";
import type { SqlDatabase, SqlStatement } from "#store";
import { EVENT_TYPE, hasType, searchPatterns, SESSION_MATCHES } from "./event-search.ts";
import { requirePathComponent } from "../path-component.ts";
import { openSessionFile } from "./storage-file.ts";

export class SessionNotFoundError extends Error {
  override readonly name = "SessionNotFoundError";
  readonly sessionId: string;

  constructor(sessionId: string) {
    super(`session 不存在:${sessionId}`);
    this.sessionId = sessionId;
  }
}

export interface SessionQuery {
  limit?: number | undefined;
  /** The last row of the page before. */
  after?: { updatedAt: number; sessionId: string } | undefined;
  archive?: "active" | "archived" | "all" | undefined;
  /** Part of a title, or of what was said in the session. */
  q?: string | undefined;
}

export interface EventQuery {
  afterSeq?: number | undefined;
  /** At most so many, so that a long log can be read in slices. */
  limit?: number | undefined;
  types?: readonly EventBody["type"][] | undefined;
}

interface HeaderRow {
  session_id: string;
  header: string;
  created_at: number;
  updated_at: number;
}

interface EventRow {
  seq: number;
  ts: number;
  parent_seq: number | null;
  body: string;
}

/** SQLite fails a whole query on one header that is no JSON. */
const ARCHIVED_AT = "CASE WHEN json_valid(header) THEN header ->> 'archivedAt' END";

const STATUS_AFTER = {
  "run/started": "running",
  "run/completed": "completed",
  "run/failed": "failed",
  "run/interrupted": "interrupted",
} as const;

/** The append-only logs of all sessions of one profile, and a header for each. Every operation is synchronous. */
export class SqliteSessionStorage {
  readonly #database: SqlDatabase;
  readonly #touch: SqlStatement;
  readonly #insert: SqlStatement;
  readonly #last: SqlStatement<{ seq: number | null }>;
  readonly #lastRun: SqlStatement<{ type: keyof typeof STATUS_AFTER; reason: string | null }>;

  constructor(path: string) {
    this.#database = namingDamage(path, () => openSessionFile(path));
    this.#touch = this.#database.prepare(
      "UPDATE sessions SET updated_at = coalesce(?, updated_at) WHERE session_id = ?",
    );
    this.#insert = this.#database.prepare(
      "INSERT INTO events (session_id, seq, ts, parent_seq, body) VALUES (?, ?, ?, ?, ?)",
    );
    this.#last = this.#database.prepare("SELECT max(seq) AS seq FROM events WHERE session_id = ?");
    this.#lastRun = this.#database.prepare(
      `SELECT body ->> 'type' AS type, body ->> 'reason' AS reason FROM events
       WHERE session_id = ? AND ${EVENT_TYPE} IN ('${Object.keys(STATUS_AFTER).join("', '")}')
       ORDER BY seq DESC LIMIT 1`,
    );
  }

  /** The id names folders too, so it must be one component of a path. */
  createSession(header: SessionHeader): void {
    requirePathComponent(header.sessionId);
    this.#database
      .prepare(
        "INSERT INTO sessions (session_id, header, created_at, updated_at) VALUES (?, ?, ?, ?)",
      )
      .run(header.sessionId, JSON.stringify(header), header.createdAt, header.updatedAt);
  }

  /** Also one whose header can't be read. */
  has(sessionId: string): boolean {
    return (
      this.#database.prepare("SELECT 1 FROM sessions WHERE session_id = ?").get(sessionId) !== null
    );
  }

  getSession(sessionId: SessionId): SessionHeader | null {
    const row = this.#database
      .prepare<HeaderRow>("SELECT * FROM sessions WHERE session_id = ?")
      .get(sessionId);
    return row && toHeader(row);
  }

  /** The sessions changed last come first. One whose header can't be read is logged and left out. */
  listSessions({ limit, after, archive, q }: SessionQuery = {}): SessionHeader[] {
    const search = q?.trim();
    const conditions = ["TRUE"];
    if (archive === "active") conditions.push(`${ARCHIVED_AT} IS NULL`);
    if (archive === "archived") conditions.push(`${ARCHIVED_AT} IS NOT NULL`);
    if (after) conditions.push("(updated_at, session_id) < (@updatedAt, @sessionId)");
    if (search) conditions.push(`CASE WHEN json_valid(header) THEN ${SESSION_MATCHES} END`);
    const rows = this.#database
      .prepare<HeaderRow>(
        `SELECT * FROM sessions WHERE ${conditions.join(" AND ")}
         ORDER BY updated_at DESC, session_id DESC`,
      )
      .iterate({ ...after, ...(search && searchPatterns(search)) });
    return Iterator.from(rows)
      .flatMap(readableHeader)
      .take(limit ?? Infinity)
      .toArray();
  }

  updateSession(sessionId: SessionId, patch: Partial<SessionHeader>, now: number): void {
    const current = this.getSession(sessionId);
    if (!current) throw new SessionNotFoundError(sessionId);
    this.#database
      .prepare("UPDATE sessions SET header = ?, updated_at = ? WHERE session_id = ?")
      .run(JSON.stringify({ ...current, ...patch, updatedAt: now }), now, sessionId);
  }

  /** Leaves the log, which `removeEvents` takes away. */
  deleteSession(sessionId: SessionId): void {
    this.#database.prepare("DELETE FROM sessions WHERE session_id = ?").run(sessionId);
  }

  /** Removes the next part of a deleted session's log; false when nothing was left of it, nowhere on the disk. */
  removeEvents(sessionId: SessionId): boolean {
    const { changes } = this.#database
      .prepare(
        `DELETE FROM events WHERE session_id = @sessionId AND seq <
           (SELECT min(seq) FROM events WHERE session_id = @sessionId) + 1000`,
      )
      .run({ sessionId });
    if (changes === 0) this.#database.log.empty();
    return changes > 0;
  }

  /** The deleted sessions of whose logs something is left. A loose index scan: one step for each log, not each event. */
  deletedSessions(): SessionId[] {
    return this.#database
      .prepare<{ id: SessionId }>(
        `WITH RECURSIVE logs (id) AS (
           SELECT min(session_id) FROM events UNION ALL
           SELECT (SELECT min(session_id) FROM events WHERE session_id > id) FROM logs WHERE id IS NOT NULL)
         SELECT id FROM logs
         WHERE id IS NOT NULL AND id NOT IN (SELECT session_id FROM sessions)`,
      )
      .all()
      .map(({ id }) => id);
  }

  /** Stores all bodies or none. */
  append(sessionId: SessionId, bodies: readonly EventBodyInput[], ts: number): SessionEvent[] {
    return this.#database.transaction(() => {
      // Writing first takes the lock under which the next position is read.
      const touched = this.#touch.run(bodies.some(movesSession) ? ts : null, sessionId);
      if (touched.changes === 0) throw new SessionNotFoundError(sessionId);
      const last = this.lastSeq(sessionId);
      return bodies.map((raw, index) => {
        const seq = last + index + 1;
        const parentSeq = seq === 1 ? null : seq - 1;
        const body = parseStoredEventBody(raw);
        this.#insert.run(sessionId, seq, ts, parentSeq, JSON.stringify(body));
        return { seq, sessionId, ts, parentSeq, ...body };
      });
    });
  }

  /** Fails as a whole when one event cannot be read. */
  readEvents(
    sessionId: SessionId,
    { afterSeq = 0, limit = -1, types }: EventQuery = {},
  ): SessionEvent[] {
    const rows = this.#database
      .prepare<EventRow>(
        `SELECT * FROM events WHERE session_id = @sessionId AND seq > @afterSeq
         ${types ? `AND ${hasType(types)}` : ""}
         ORDER BY seq LIMIT @limit`,
      )
      .all({ sessionId, afterSeq, limit, types: types && JSON.stringify(types) });
    if (rows.length === 0 && !this.has(sessionId)) throw new SessionNotFoundError(sessionId);
    return rows.map(({ seq, ts, parent_seq: parentSeq, body }) => ({
      seq,
      sessionId,
      ts,
      parentSeq,
      ...parseStoredEventBody(JSON.parse(body)),
    }));
  }

  /** 0 for a session without events. */
  lastSeq(sessionId: SessionId): number {
    return this.#last.get(sessionId)?.seq ?? 0;
  }

  /** How the last run stands, read from the end of the log without opening the session. */
  runStatus(sessionId: SessionId): RunStatus {
    const run = this.#lastRun.get(sessionId);
    return !run || run.reason === "retract" ? "idle" : STATUS_AFTER[run.type];
  }

  close(): void {
    this.#database.close();
  }
}

/** Whether an event counts as a change of its session: a change of the library does not move it up in the list. */
export const movesSession = (body: { type: string }): boolean =>
  body.type !== "memory/context-invalidated";

/** The columns hold the true times: appending moves `updated_at` without writing the header again. */
function toHeader(row: HeaderRow): SessionHeader {
  const header = JSON.parse(row.header) as object;
  return SessionHeader.parse({ ...header, createdAt: row.created_at, updatedAt: row.updated_at });
}

function readableHeader(row: HeaderRow): SessionHeader[] {
  try {
    return [toHeader(row)];
  } catch (error) {
    console.error(`[harness] the header of session ${row.session_id} can't be read:`, error);
    return [];
  }
}
