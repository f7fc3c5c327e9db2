// What a backup asks of its copies of the two databases. Nothing here ever opens a live one.
import { pathToFileURL } from "node:url";
import { READABLE_SESSION_FORMAT_VERSIONS } from "#harness";
import { openDatabase, SCHEMA_VERSION, type SqlDatabase } from "#store";
import { isObject } from "#text";
import { ensure, failingAs } from "./error.ts";

export type DatabaseKind = keyof typeof REQUIRED;

const REQUIRED = {
  memory: {
    tables: `meta sources source_chunks graph_nodes graph_edges memory_events memory_contributions
      memory_evidence memory_versions user_dictionary settings`,
    versionKey: "schema_version",
    versions: [SCHEMA_VERSION],
  },
  sessions: {
    tables: "meta sessions events",
    versionKey: "format_version",
    versions: READABLE_SESSION_FORMAT_VERSIONS,
  },
};

export const IS_ID = /^[\w-]+$/;

/** Reads a database without changing a byte of it or leaving a file beside it. */
export function reading<Result>(path: string, read: (db: SqlDatabase) => Result): Result {
  return using(openDatabase(`${pathToFileURL(path).href}?immutable=1`, { readOnly: true }), read);
}

/** Changes a private copy. It needs no journal: after a failure the copy is thrown away. */
export function changing<Result>(path: string, change: (db: SqlDatabase) => Result): Result {
  return using(openDatabase(path), (db) => {
    db.exec("PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF");
    return change(db);
  });
}

function using<Result>(db: SqlDatabase, work: (db: SqlDatabase) => Result): Result {
  try {
    db.exec("PRAGMA trusted_schema = OFF; PRAGMA cache_size = -64000");
    return work(db);
  } finally {
    db.close();
  }
}

function column(db: SqlDatabase, sql: string, ...values: string[]): string[] {
  return db
    .prepare(sql)
    .values(...values)
    .map(([value]) => String(value));
}

/** A database of another version may have other tables: its version is the reason that counts. */
export function requireKind(db: SqlDatabase, kind: DatabaseKind): void {
  const { tables, versionKey, versions } = REQUIRED[kind];
  const present = new Set(column(db, "SELECT name FROM sqlite_schema WHERE type = 'table'"));
  ensure(present.has("meta"), "backup_invalid");
  const [version = ""] = column(db, "SELECT value FROM meta WHERE key = ?", versionKey);
  ensure(versions.map(String).includes(version), "backup_version");
  ensure(present.isSupersetOf(new Set(tables.split(/\s+/))), "backup_invalid");
}

/** Reads the whole database, which takes seconds. */
export function validateDatabase(path: string, kind: DatabaseKind): Promise<void> {
  return failingAs("backup_corrupt", () =>
    reading(path, (db) => {
      ensure(column(db, "PRAGMA quick_check(1)")[0] === "ok", "backup_corrupt");
      requireKind(db, kind);
      if (kind === "memory")
        ensure(!db.prepare("PRAGMA foreign_key_check").get(), "backup_corrupt");
      else validateSessions(db);
    }),
  );
}

function validateSessions(db: SqlDatabase): void {
  const sessions = db.prepare("SELECT session_id, header ->> 'sessionId' FROM sessions").values();
  ensure(
    sessions.every(([id, own]) => id === own && IS_ID.test(String(id))),
    "backup_invalid",
  );
  ensure(!db.prepare("SELECT 1 FROM events WHERE NOT json_valid(body)").get(), "backup_corrupt");
}

const COUNTED = {
  memory: { sources: "sources", memories: "memory_events", nodes: "graph_nodes" },
  sessions: { sessions: "sessions" },
};

export type Counts = Record<"sources" | "memories" | "nodes" | "sessions", number>;

/** What the databases hold together. */
export function countRows(databases: readonly { path: string; kind: DatabaseKind }[]): Counts {
  const counts = { sources: 0, memories: 0, nodes: 0, sessions: 0 };
  for (const { path, kind } of databases) {
    reading(path, (db) => {
      for (const [name, table] of Object.entries(COUNTED[kind])) {
        counts[name as keyof Counts] += Number(column(db, `SELECT count(*) FROM ${table}`)[0]);
      }
    });
  }
  return counts;
}

/** Where the originals of a library's records lie. */
export function originalsOf(db: SqlDatabase): { sourceId: string; uri: string }[] {
  return db
    .prepare<{ sourceId: string; uri: string }>(
      "SELECT source_id AS sourceId, uri FROM sources WHERE uri IS NOT NULL",
    )
    .all();
}

export function sessionIdsOf(db: SqlDatabase): string[] {
  return column(db, "SELECT session_id FROM sessions");
}

export type Attached = { sessionId: string; id: string; name: string | null; size: unknown };

/** The attachments that the chats mention, each as it was last described. */
export function attachmentsOf(db: SqlDatabase): Attached[] {
  const lists = db.prepare<{ sessionId: string; list: string }>(
    `SELECT session_id AS sessionId, body -> 'attachments' AS list FROM events
     WHERE instr(body, '"attachments"') AND json_type(body, '$.attachments') = 'array'
       AND session_id IN (SELECT session_id FROM sessions) ORDER BY session_id, seq`,
  );
  const found = new Map<string, Attached>();
  for (const { sessionId, list } of lists.iterate()) {
    for (const { id, name, size } of (JSON.parse(list) as unknown[]).filter(isObject)) {
      if (typeof id !== "string") continue;
      const key = `${sessionId}/${id}`;
      if (typeof name === "string") found.set(key, { sessionId, id, name, size });
      else found.getOrInsert(key, { sessionId, id, name: null, size });
    }
  }
  return [...found.values()];
}
