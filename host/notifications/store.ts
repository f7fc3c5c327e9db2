/*
 * Keeps notifications in one SQLite table with two channels: system rows are deleted on reading,
 * while announcements only get a time of reading. A separate table of hashed event keys decides
 * whether an event is new. System deletions go through `#delete`, which raises a flag that makes
 * `atomically` empty the write-ahead log once the transaction is committed. Paging fetches one row
 * too many to learn whether a further page exists.
 */
import { randomUUID } from "node:crypto";
import type { DatabaseSync, SQLInputValue } from "node:sqlite";
import {
  NOTIFICATION_SUBJECTS,
  type NotificationChannel,
  type NotificationContext,
  type NotificationCounts,
  type NotificationPreferences,
  type NotificationRecord,
  type PublishedAnnouncement,
} from "#api";
import { parseObject } from "#text";
import { openStoreFile } from "./store-file.ts";

/**
 * The profile is required here; rows without one come from `syncAnnouncements`.
 */
export type NotificationInput = Pick<
  NotificationRecord,
  "kind" | "eventKey" | "data" | "target"
> & {
  profileId: string;
};

export interface NotificationScope {
  profileId: string;
}

interface Row extends Omit<NotificationRecord, "data" | "target"> {
  seq: number;
  data: string;
  target: string;
}

/**
 * The aliases give a row the field names of a record, so `decode` has only the two JSON columns to
 * parse.
 */
const COLUMNS = `seq, id, channel, event_key AS eventKey, kind, profile_id AS profileId, data, target,
  created_at AS createdAt, read_at AS readAt`;
/**
 * Rows without a profile belong to every scope. Takes one bound value, the profile's id.
 */
const IN_SCOPE = "(profile_id IS NULL OR profile_id = ?)";
/**
 * Quoted as SQL literals, ready to be joined into the `IN` list of `removeProfile`.
 */
const MEMORY_KINDS = Object.entries(NOTIFICATION_SUBJECTS).flatMap(([kind, subject]) =>
  subject === "records" ? `'${kind}'` : [],
);

function decode({ seq: _seq, data, target, ...row }: Row): NotificationRecord {
  return { ...row, data: JSON.parse(data), target: JSON.parse(target) };
}

/**
 * This text is both stored and compared in `syncAnnouncements`, so a change in its form makes
 * every stored announcement count as changed.
 */
const dataOf = (announcement: PublishedAnnouncement) => JSON.stringify({ announcement });
const idsOf = (rows: { id: string }[]) => rows.map(({ id }) => id);

/**
 * The same rule as `IN_SCOPE`, for a record already in hand; the two must agree, or the counts
 * differ from what can be read.
 */
export const visible = ({ profileId }: NotificationRecord, scope: NotificationScope): boolean =>
  profileId === null || profileId === scope.profileId;

/**
 * The notifications of all profiles. An event notifies once, ever: the hash of its key outlives its
 * notification. What the program tells is deleted when it is read, and leaves no trace on the disk;
 * the maker's announcements stay until they are withdrawn.
 */
export class NotificationStore {
  readonly #db: DatabaseSync;
  /** The write-ahead log still holds what the running transaction has deleted. */
  #hasDeleted = false;

  constructor(path: string) {
    this.#db = openStoreFile(path);
  }

  /** Runs changes in one transaction, with at most one checkpoint after it. A nested call joins. */
  atomically<Result>(work: () => Result): Result {
    const db = this.#db;
    // The outermost call commits and empties the log, so a failure there also undoes what nested
    // calls did. `work` must be synchronous: a promise would be committed before its work was
    // done.
    if (db.isTransaction) return work();
    db.exec("BEGIN IMMEDIATE");
    try {
      const result = work();
      db.exec("COMMIT");
      // Only after the commit, as a checkpoint can't run inside a write transaction.
      if (this.#hasDeleted) this.#checkpoint();
      return result;
    } finally {
      this.#hasDeleted = false;
      // Still open only when something threw. The rollback also takes back the hashes of new
      // events, so these can be told later.
      if (db.isTransaction) db.exec("ROLLBACK");
    }
  }

  /** The new notification; null when its event has been seen before. */
  add(input: NotificationInput, now = Date.now()): NotificationRecord | null {
    const { profileId, kind, eventKey, data, target } = input;
    return this.atomically(() => {
      // Marking the event and inserting its row share a transaction; if the insert fails, the
      // event stays unseen.
      if (!this.#isFirstSight(eventKey)) return null;
      const id = randomUUID();
      this.#run(
        `INSERT INTO notifications (id, event_key, kind, profile_id, data, target, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
        [id, eventKey, kind, profileId, JSON.stringify(data), JSON.stringify(target), now],
      );
      return this.get(id);
    });
  }

  get(id: string): NotificationRecord | null {
    return this.#select("id = ?", [id]).map(decode)[0] ?? null;
  }

  /** Replaces the announcements by the maker's whole list. `added`: those never seen on this computer. */
  syncAnnouncements(items: PublishedAnnouncement[]) {
    const rows = this.#select("channel = 'announcements'");
    const stored = new Map(rows.map(({ id, data }) => [id, data]));
    const listed = new Set(idsOf(items));
    const removed = idsOf(rows).filter((id) => !listed.has(id));
    // New ids have no stored text and so count as changed too. With `a` and `b` stored and `b` and
    // `c` listed, `a` is removed and `c` changed, and `b` as well if its text differs.
    const changed = items.filter((item) => stored.get(item.id) !== dataOf(item));
    const added: NotificationRecord[] = [];
    this.atomically(() => {
      for (const id of removed) this.#run("DELETE FROM notifications WHERE id = ?", [id]);
      for (const item of changed) {
        const { id } = item;
        const eventKey = `announcement:${id}`;
        const target = JSON.stringify({ type: "announcement", announcementId: id });
        // A returning announcement gets its earlier time of reading back. The update leaves
        // `read_at` alone, so an edited one that was read stays read.
        this.#run(
          `INSERT INTO notifications (id, event_key, channel, kind, data, target, created_at, read_at)
           VALUES (?, ?, 'announcements', 'announcement', ?, ?, ?,
                   (SELECT read_at FROM announcement_reads WHERE id = ?))
           ON CONFLICT (id) DO UPDATE
           SET data = excluded.data, target = excluded.target, created_at = excluded.created_at`,
          [id, eventKey, dataOf(item), target, Date.parse(item.publishedAt), id],
        );
        // An edited or returning announcement has its hash already and is not reported as added.
        const record = this.#isFirstSight(eventKey) ? this.get(id) : null;
        if (record?.readAt === null) added.push(record);
      }
    });
    return { added, removed, changed: removed.length + changed.length > 0 };
  }

  /** A page of a channel, newest first. A cursor that can't be read gives the first page. */
  list(scope: NotificationScope, channel: NotificationChannel, cursor?: string, wanted = 20) {
    // Missing, zero or unreadable sizes give 20, -5 gives 1 and 80 gives 50.
    const limit = Math.min(Math.max(Math.floor(wanted) || 20, 1), 50);
    const after = Buffer.from(cursor ?? "", "base64url").toString();
    const rows =
      channel === "system"
        ? this.#systemRows(scope, Number(after), limit + 1)
        : this.#announcementRows(parseObject(after) ?? {}, limit + 1);
    // The cursor names the last row handed out, not the extra one, because the next page takes
    // rows strictly below it. With a limit of 2 and `seq` 9, 7, 4, the page holds 9 and 7, the
    // cursor is 7, and the next page starts at 4.
    const last = rows.length > limit ? rows[limit - 1] : undefined;
    const place = last && (channel === "system" ? last.seq : { at: last.createdAt, id: last.id });
    const nextCursor = place ? Buffer.from(JSON.stringify(place)).toString("base64url") : null;
    return { items: rows.slice(0, limit).map(decode), nextCursor };
  }

  counts({ profileId }: NotificationScope): NotificationCounts {
    // An aggregate without grouping gives exactly one row, even for an empty table.
    // `total_changes()` grows with the rows changed through this connection and starts anew when
    // the file is reopened.
    const { system, announcements, revision } = this.#all<NotificationCounts>(
      `SELECT count(*) FILTER (WHERE channel = 'system') AS system,
              count(*) FILTER (WHERE channel = 'announcements') AS announcements,
              total_changes() AS revision
       FROM notifications WHERE read_at IS NULL AND ${IN_SCOPE}`,
      [profileId],
    )[0]!;
    return { profileId, revision, system, announcements, total: system + announcements };
  }

  /** Whether it was unread until now. Without a scope, one of any profile is read. */
  read(id: string, scope?: NotificationScope, now = Date.now()): boolean {
    const record = this.get(id);
    // An unknown id gives `undefined` here, not null, and so also returns false.
    if (record?.readAt !== null || (scope && !visible(record, scope))) return false;
    if (record.channel === "system") this.#delete("id = ?", [id]);
    else this.#readAnnouncements("id = ?", [id], now);
    return true;
  }

  /** This and the following return the ids that they have read or deleted. */
  readAll(scope: NotificationScope, channel: NotificationChannel, now = Date.now()): string[] {
    if (channel === "system") return this.#delete(IN_SCOPE, [scope.profileId]);
    // Announcements have no profile, so reading them in one scope reads them for all.
    return this.#readAnnouncements("channel = 'announcements'", [], now);
  }

  /** Deletes the notifications of what is on the screen. */
  readContext({ profileId }: NotificationScope, context: NotificationContext): string[] {
    const { conversationId, sourceId, page, settingsView, reviewSourceId } = context;
    // The order is that of the placeholders ?1 to ?5; the profile follows as ?6.
    const shown = [conversationId, sourceId, page, settingsView, reviewSourceId];
    // An absent field is bound as NULL, and a comparison with NULL matches nothing. The review
    // page is the exception: without a `reviewSourceId` it clears all the profile's reviews. Other
    // target types fall through the CASE and stay.
    return this.#delete(
      `profile_id = ?6 AND CASE target ->> 'type'
         WHEN 'conversation' THEN target ->> 'sessionId' = ?1
         WHEN 'source' THEN target ->> 'sourceId' = ?2
         WHEN 'records' THEN ?3 = 'records'
         WHEN 'settings' THEN ?3 = 'settings' AND target ->> 'view' = ?4
         WHEN 'review' THEN ?3 = 'review' AND (?5 IS NULL OR target ->> 'sourceId' = ?5)
       END`,
      [...shown.map((value) => value ?? null), profileId],
    );
  }

  /** Deletes what leads to these chats or records, and what names one of the records among others. */
  removeTargets(profileId: string, type: "conversation" | "source", ids: string[]): string[] {
    // One JSON array carries any number of ids in a single placeholder, which the condition can
    // use twice.
    const listed = "(SELECT value FROM json_each(?2))";
    const names =
      type === "conversation"
        ? `target ->> 'sessionId' IN ${listed}`
        : `target ->> 'sourceId' IN ${listed}
           OR EXISTS (SELECT 1 FROM json_each(data, '$.sourceIds') WHERE value IN ${listed})`;
    // The parentheses keep the OR within this profile. A result that names records `a` and `b`
    // goes as soon as either is deleted.
    return this.#delete(`profile_id = ?1 AND (${names})`, [profileId, JSON.stringify(ids)]);
  }

  /** With `memoryOnly`, the notifications of the profile's chats stay. */
  removeProfile(profileId: string, memoryOnly = false): string[] {
    const kinds = memoryOnly ? ` AND kind IN (${MEMORY_KINDS.join()})` : "";
    const ids = this.#delete(`profile_id = ?${kinds}`, [profileId]);
    if (ids.length > 0) {
      // VACUUM rebuilds the file without its freed pages, and fails inside a transaction, so this
      // method must not be called within `atomically`. The rebuilt pages pass through the log,
      // hence a second checkpoint.
      this.#db.exec("VACUUM");
      this.#checkpoint();
    }
    return ids;
  }

  /** The profiles that have notifications. */
  profileIds(): string[] {
    const sql = "SELECT DISTINCT profile_id AS id FROM notifications WHERE channel = 'system'";
    return idsOf(this.#all(sql));
  }

  preferences(): NotificationPreferences {
    const [stored] = this.#all<{ value: string }>(
      "SELECT value FROM notification_state WHERE key = 'preferences'",
    );
    // Stored fields override the defaults, so one that was never stored counts as on.
    return { inApp: true, system: true, ...parseObject(stored?.value ?? "{}") };
  }

  /** Takes the fields that are booleans, and returns the whole set. */
  setPreferences(change: Record<string, unknown>): NotificationPreferences {
    // Starts from the present set, so fields left out or of another type keep their value.
    const preferences = this.preferences();
    for (const name of ["inApp", "system"] as const) {
      const value = change[name];
      if (typeof value === "boolean") preferences[name] = value;
    }
    this.#run("INSERT OR REPLACE INTO notification_state VALUES ('preferences', ?)", [
      JSON.stringify(preferences),
    ]);
    return preferences;
  }

  close(): void {
    this.#checkpoint();
    this.#db.close();
  }

  #systemRows({ profileId }: NotificationScope, below: number, limit: number): Row[] {
    // An unusable cursor becomes infinity, which is above every `seq` and gives the first page.
    const seq = Number.isSafeInteger(below) && below > 0 ? below : Infinity;
    return this.#select(
      `channel = 'system' AND ${IN_SCOPE} AND seq < ? ORDER BY seq DESC LIMIT ?`,
      [profileId, seq, limit],
    );
  }

  #announcementRows({ at, id }: Record<string, unknown>, limit: number): Row[] {
    const below =
      Number.isSafeInteger(at) && typeof id === "string" ? [Number(at), id] : [Infinity, ""];
    // The pair compares ids only where times are equal, so announcements published at the same
    // moment are neither skipped nor repeated between pages.
    return this.#select(
      `channel = 'announcements' AND (created_at, id) < (?, ?)
       ORDER BY created_at DESC, id DESC LIMIT ?`,
      [...below, limit],
    );
  }

  /** The time of reading is also kept apart, for an announcement that is withdrawn and comes back. */
  #readAnnouncements(where: string, values: SQLInputValue[], now: number): string[] {
    return this.atomically(() => {
      const update = `UPDATE notifications SET read_at = ? WHERE read_at IS NULL AND ${where} RETURNING id`;
      // The time fills the first placeholder, so the values for `where` come after it.
      const ids = idsOf(this.#all(update, [now, ...values]));
      for (const id of ids)
        this.#run("INSERT OR IGNORE INTO announcement_reads VALUES (?, ?)", [id, now]);
      // The ids let the caller withdraw exactly what was read.
      return ids;
    });
  }

  #delete(where: string, values: SQLInputValue[]): string[] {
    return this.atomically(() => {
      // `where` is joined with AND, so a caller's OR needs its own parentheses.
      const sql = `DELETE FROM notifications WHERE channel = 'system' AND ${where} RETURNING id`;
      const ids = idsOf(this.#all(sql, values));
      // Nothing deleted means no checkpoint, which spares one when a change of screen matches no
      // notification.
      if (ids.length > 0) this.#hasDeleted = true;
      return ids;
    });
  }

  #isFirstSight(eventKey: string): boolean {
    // Asks and records in one step: the first call for a key inserts a row and gives true, a later
    // one gives false.
    return (
      this.#run("INSERT OR IGNORE INTO notification_seen VALUES (event_hash(?))", [eventKey]) > 0
    );
  }

  #checkpoint(): void {
    // Copies the log into the database file and cuts the log to zero length.
    this.#db.exec("PRAGMA wal_checkpoint(TRUNCATE)");
  }

  #select(where: string, values: SQLInputValue[] = []): Row[] {
    // `where` becomes part of the SQL and may carry ORDER BY and LIMIT; outside data belongs in
    // `values`.
    return this.#all(`SELECT ${COLUMNS} FROM notifications WHERE ${where}`, values);
  }

  #all<Result>(sql: string, values: SQLInputValue[] = []): Result[] {
    // The cast checks nothing: the columns of the SQL must match the type that the caller names.
    return this.#db.prepare(sql).all(...values) as Result[];
  }

  /** Returns how many rows have changed. */
  #run(sql: string, values: SQLInputValue[]): number {
    return Number(this.#db.prepare(sql).run(...values).changes);
  }
}
