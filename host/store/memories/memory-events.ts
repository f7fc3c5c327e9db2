import type { MemoryEventType, ZoomLevel } from "#vocabulary";
import { Conditions, LISTED, pageLimit } from "../sql/conditions.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { newestEvents, readMemoryPage, touching } from "./event-pages.ts";
import type { MemoryListQuery, MemoryPage } from "./event-pages.ts";
import { addRange, calendarDay, DAY, dayOf, precisionsAt } from "./event-times.ts";
import { eventsIn, eventViews, SHOWN } from "./event-views.ts";
import { FullTextIndex } from "../search/fulltext.ts";
import { nowIso } from "../ids.ts";
import { EVENTS, type MemoryEventInput, type MemoryEventRecord } from "./memory-event-records.ts";
import { tokenizeForIndex } from "../search/tokenizer.ts";

export type TimelineQuery = {
  before?: string | undefined;
  after?: string | undefined;
  eventType?: MemoryEventType | undefined;
  projectId?: string | undefined;
  zoom?: ZoomLevel | undefined;
  limit?: number | undefined;
};

export type EventOutline = Pick<
  MemoryEventRecord,
  "eventId" | "eventType" | "evidenceLevel" | "verificationStatus"
> & { occurredAt: string; participantCount: number; sourceCount: number };

/** Dated memories. The user's own make up the timeline; other people's belong to their profiles. */
export class SqliteMemoryStore {
  readonly #db: SqlDatabase;
  readonly #fullText: FullTextIndex;
  readonly #get: SqlStatement;
  readonly #forgetSources: SqlStatement;
  readonly #addSource: SqlStatement;

  constructor(db: SqlDatabase) {
    this.#db = db;
    db.defineFunction(DAY, calendarDay);
    this.#fullText = new FullTextIndex(db, "event");
    this.#get = db.prepare("SELECT * FROM memory_events WHERE event_id = ?");
    this.#forgetSources = db.prepare("DELETE FROM event_sources WHERE event_id = ?");
    this.#addSource = db.prepare(
      "INSERT OR IGNORE INTO event_sources (source_id, event_id) VALUES (?, ?)",
    );
  }

  get(eventId: string): MemoryEventRecord | null {
    const row = this.#get.get(eventId);
    return row && EVENTS.toRecord(row);
  }

  getMany(eventIds: readonly string[]): Map<string, MemoryEventRecord> {
    const found = EVENTS.select(this.#db, `WHERE event_id IN ${LISTED}`, JSON.stringify(eventIds));
    return new Map(found.map((event) => [event.eventId, event]));
  }

  /**
   * Those of the events that exist, in the order of their rows in the file: a large number is
   * read fastest that way.
   */
  inFileOrder(eventIds: readonly string[]): string[] {
    return this.#db
      .prepare<{ event_id: string }>(
        `SELECT event_id FROM memory_events WHERE event_id IN ${LISTED} ORDER BY rowid`,
      )
      .all(JSON.stringify(eventIds))
      .map((row) => row.event_id);
  }

  titleOf(eventId: string): string | null {
    const row = this.#db
      .prepare<{ title: string }>("SELECT title FROM memory_events WHERE event_id = ?")
      .get(eventId);
    return row?.title ?? null;
  }

  /** Those of the events that are in force and not hidden. */
  activeIdsAmong(eventIds: readonly string[]): string[] {
    return this.#db
      .prepare<{ event_id: string }>(
        `SELECT event_id FROM memory_events WHERE event_id IN ${LISTED}
         AND lifecycle_status = 'active' AND visibility <> 'hidden'`,
      )
      .all(JSON.stringify(eventIds))
      .map((row) => row.event_id);
  }

  /** The user's events with a settled time, newest first. */
  timeline(query: TimelineQuery = {}): MemoryEventRecord[] {
    const { before, after, eventType, projectId, zoom } = query;
    const conditions = new Conditions();
    addRange(conditions, "occurred_at", { from: after, to: before });
    if (eventType) conditions.add("event_type = ?", eventType);
    if (projectId) conditions.add("project_id = ?", projectId);
    if (zoom) conditions.add(`time_precision IN ${LISTED}`, precisionsAt(zoom));
    const limit = pageLimit(query.limit ?? 50, 20_000);
    return newestEvents(this.#db, eventViews.bound, conditions, limit);
  }

  /** The latest events in force in a range, whoever's they are. */
  latestIdsWithin({ before, after, limit }: TimelineQuery & { limit: number }): string[] {
    const conditions = new Conditions();
    addRange(conditions, "occurred_at", { from: after, to: before });
    return this.#db
      .prepare<{ event_id: string }>(
        `SELECT event_id FROM memory_events WHERE lifecycle_status = 'active' AND visibility <> 'hidden'
         AND ${conditions.sql} ORDER BY occurred_at DESC LIMIT ?`,
      )
      .all(...conditions.parameters, limit)
      .map((row) => row.event_id);
  }

  /** What is due in a range and not yet done, or has no other time: the user's own first, and of each kind the soonest. */
  dueIdsWithin({ before, after, limit }: TimelineQuery & { limit: number }): string[] {
    const conditions = new Conditions();
    addRange(conditions, "due_at", { from: after, to: before });
    return this.#db
      .prepare<{ event_id: string }>(
        `SELECT event_id FROM memory_events INDEXED BY memory_events_deadline_idx
         WHERE due_at IS NOT NULL
           AND (occurred_at IS NULL OR ifnull(action_status, '') NOT IN ('done', 'cancelled'))
           AND lifecycle_status = 'active' AND visibility <> 'hidden' AND ${conditions.sql}
         ORDER BY subject_kind = 'self' DESC, due_at LIMIT ?`,
      )
      .all(...conditions.parameters, limit)
      .map((row) => row.event_id);
  }

  /** All the user's events with a settled time in a range, in no order, and of each only what ranks it. */
  timelineOutline({ before, after, zoom }: TimelineQuery & { zoom: ZoomLevel }): EventOutline[] {
    const conditions = new Conditions().add(`time_precision IN ${LISTED}`, precisionsAt(zoom));
    addRange(conditions, "occurred_at", { from: after, to: before });
    // Without a range nearly every row is read, and in the table's own order that takes half the time.
    const bound =
      after || before
        ? eventsIn(eventViews.bound)
        : `NOT INDEXED WHERE ${eventViews.bound.condition}`;
    return this.#db
      .prepare<EventOutline>(
        `SELECT event_id AS eventId, occurred_at AS occurredAt, event_type AS eventType,
           evidence_level AS evidenceLevel, verification_status AS verificationStatus,
           json_array_length(participants) AS participantCount, json_array_length(source_refs) AS sourceCount
         FROM memory_events ${bound} AND occurred_at IS NOT NULL AND ${conditions.sql}`,
      )
      .all(...conditions.parameters);
  }

  /** Those of the events that are the user's own and happened at a point in time, settled or not. */
  ownPointsAmong(eventIds: readonly string[]): MemoryEventRecord[] {
    return EVENTS.select(
      this.#db,
      `INDEXED BY sqlite_autoindex_memory_events_1 WHERE event_id IN ${LISTED} AND ${SHOWN} AND valid_from IS NULL`,
      JSON.stringify(eventIds),
    );
  }

  /** Every event of the user's that the timeline shows, whatever its time; the latest captured first. */
  ownEventIds(limit = 20_000): string[] {
    return this.#db
      .prepare<{ event_id: string }>(
        `SELECT event_id FROM memory_events WHERE ${SHOWN} ORDER BY captured_at DESC LIMIT ?`,
      )
      .all(limit)
      .map((row) => row.event_id);
  }

  /** One page of the timeline, of the events without a settled time, or of those that lasted. */
  listPage(query: MemoryListQuery): MemoryPage {
    return readMemoryPage(this.#db, query);
  }

  /** The user's events without a settled time, last captured first. */
  floating(options: { limit?: number } = {}): MemoryEventRecord[] {
    return EVENTS.select(
      this.#db,
      `${eventsIn(eventViews.floating)} ORDER BY captured_at DESC LIMIT ?`,
      pageLimit(options.limit ?? 100, 1000),
    );
  }

  /** Events that wait for the user to say whose they are. */
  unassignedSubjects(limit = 100): MemoryEventRecord[] {
    return EVENTS.select(
      this.#db,
      `WHERE subject_kind = 'unknown' AND lifecycle_status IN ('active', 'candidate')
       AND visibility <> 'hidden' ORDER BY created_at DESC, event_id LIMIT ?`,
      pageLimit(limit, 1000),
    );
  }

  /** The events of an entity, for its profile. */
  bySubject(entityId: string, limit = 100): MemoryEventRecord[] {
    return EVENTS.select(
      this.#db,
      `WHERE subject_kind = 'entity' AND subject_id = ? AND lifecycle_status = 'active'
       AND visibility <> 'hidden' ORDER BY occurred_at DESC LIMIT ?`,
      entityId,
      pageLimit(limit, 500),
    );
  }

  /** The user's events that lasted and touch this stretch of time, by their start. */
  intervals(options: { from?: string; to?: string } = {}): MemoryEventRecord[] {
    const conditions = touching(options);
    return EVENTS.select(
      this.#db,
      `${eventsIn(eventViews.interval)} AND ${conditions.sql}
       ORDER BY ${dayOf("valid_from")}, event_id`,
      ...conditions.parameters,
    );
  }

  /** The events that rest on a source, whoever's they are, hidden ones too. */
  listBySourceRef(sourceId: string, limit = 20): MemoryEventRecord[] {
    return EVENTS.select(
      this.#db,
      `WHERE event_id IN (SELECT event_id FROM event_sources WHERE source_id = ?)
         AND lifecycle_status IN ('active', 'candidate')
       ORDER BY occurred_at DESC LIMIT ?`,
      sourceId,
      limit,
    );
  }

  /** When the user's timeline begins, as the material put it. */
  earliestOccurredAt(): string | null {
    return this.#db
      .prepare<{ earliest: string | null }>(
        `SELECT min(earliest) AS earliest FROM (
           SELECT min(occurred_at) AS earliest FROM memory_events ${eventsIn(eventViews.bound)} UNION ALL
           SELECT min(occurred_at) FROM memory_events ${eventsIn(eventViews.interval)} AND time_status = 'bound'
         )`,
      )
      .get()!.earliest;
  }

  /** Writes an event whole, except for its first times; from now on it is found by the index text. */
  writeEvent(event: MemoryEventInput, indexText: string): void {
    this.#db.transaction(() => {
      const changed = EVENTS.write(this.#db, event, ["capturedAt", "createdAt"]);
      if (changed.has("sourceRefs")) {
        this.#forgetSources.run(event.eventId);
        for (const { sourceId } of event.sourceRefs) this.#addSource.run(sourceId, event.eventId);
      }
      this.#fullText.put(event.eventId, tokenizeForIndex(indexText));
    });
  }

  /** Changes the call policy and the visibility; every other field is left to the projection. */
  patchEvent(eventId: string, fields: Partial<MemoryEventRecord>): void {
    const { callPolicy, visibility } = fields;
    if (callPolicy === undefined && visibility === undefined) return;
    EVENTS.update(this.#db, eventId, { callPolicy, visibility, updatedAt: nowIso() });
  }

  deleteEvent(eventId: string): void {
    this.#db.transaction(() => {
      this.#db
        .prepare("UPDATE memory_events SET supersedes_id = NULL WHERE supersedes_id = ?")
        .run(eventId);
      this.#fullText.remove([eventId]);
      this.#db.prepare("DELETE FROM memory_events WHERE event_id = ?").run(eventId);
    });
  }
}
