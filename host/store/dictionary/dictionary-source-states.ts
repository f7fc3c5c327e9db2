import { normalizeForMatch } from "#text";
import type { DictionaryEntryType } from "#vocabulary";
import { parseJson, toJson } from "../sql/columns.ts";
import { LISTED } from "../sql/conditions.ts";
import { type DictionaryEntry, wordKeys } from "./dictionary-entries.ts";
import {
  type DictionarySourceState,
  snapshotFor,
  type SourceReviewStatus,
} from "./dictionary-review.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { nowIso } from "../ids.ts";

const IS_LISTED = "value ->> '$.nodeId' IN (SELECT value FROM json_each(@ids))";

/** Whether a JSON list of candidates offers one of the nodes `@ids`. */
export const offersAny = (candidates: string) =>
  `EXISTS (SELECT 1 FROM json_each(${candidates}) WHERE ${IS_LISTED})`;

/** The list without them. */
export const candidatesWithout = (candidates: string) =>
  `(SELECT json_group_array(json(value)) FROM json_each(${candidates}) WHERE ${IS_LISTED} IS NOT TRUE)`;

/** What each source remembers of the words that were met in it. */
export class DictionarySourceStates {
  readonly #db: SqlDatabase;
  readonly #remember: SqlStatement;

  constructor(db: SqlDatabase) {
    this.#db = db;
    this.#remember = db.prepare(
      `INSERT INTO dictionary_source_states
         (source_id, term_key, entry_type, status, entry_json, created_at, updated_at)
       SELECT source_id, @termKey, @entryType, 'pending', @snapshot, @at, @at
       FROM sources WHERE source_id = @sourceId
       ON CONFLICT DO UPDATE SET entry_json = excluded.entry_json
         WHERE @isPrimary AND status = 'pending'`,
    );
  }

  /** Of some sources, or of all. */
  list(sourceIds?: readonly string[]): DictionarySourceState[] {
    return sourceIds
      ? this.#select(`WHERE source_id IN ${LISTED}`, toJson(sourceIds))
      : this.#select();
  }

  /** Of every source that remembers one of the words. */
  listByWords(termKeys: readonly string[]): DictionarySourceState[] {
    return this.#select(`WHERE term_key IN ${LISTED}`, toJson(termKeys));
  }

  #select(which = "", ...parameters: string[]): DictionarySourceState[] {
    return this.#db
      .prepare(`SELECT * FROM dictionary_source_states ${which} ORDER BY rowid`)
      .all(...parameters)
      .map((row) => ({
        sourceId: row.source_id as string,
        termKey: row.term_key as string,
        entryType: row.entry_type as DictionaryEntryType,
        status: row.status as SourceReviewStatus,
        snapshot: parseJson<DictionaryEntry | null>(row.entry_json, null),
      }));
  }

  /**
   * Keeps the entry as this source proposes it. What is stored already changes only while the word is
   * pending, and only if this is the entry's primary source.
   */
  remember(entry: DictionaryEntry, sourceId: string): void {
    this.#remember.run({
      sourceId,
      termKey: normalizeForMatch(entry.term),
      entryType: entry.entryType,
      snapshot: toJson(snapshotFor(entry, sourceId)),
      at: nowIso(),
      isPrimary: entry.confirmedFrom === sourceId,
    });
  }

  setStatus(entry: DictionaryEntry, sourceId: string, status: SourceReviewStatus): void {
    this.#db
      .prepare(
        `UPDATE dictionary_source_states SET status = ?, updated_at = ?
         WHERE source_id = ? AND entry_type = ? AND term_key IN (SELECT value FROM json_each(?))`,
      )
      .run(status, nowIso(), sourceId, entry.entryType, toJson(wordKeys(entry)));
  }

  /** The states of one entry now belong to the other. */
  repoint(entryId: string, keptId: string): void {
    this.#db
      .prepare(
        `UPDATE dictionary_source_states SET entry_json = json_set(entry_json, '$.entryId', ?)
         WHERE json_valid(entry_json) AND entry_json ->> '$.entryId' = ?`,
      )
      .run(keptId, entryId);
  }

  repointNode(droppedNodeId: string, keptNodeId: string): void {
    this.#db
      .prepare(
        `UPDATE dictionary_source_states SET entry_json = replace(entry_json, @dropped, @kept)
         WHERE instr(entry_json, @dropped)`,
      )
      .run({ dropped: droppedNodeId, kept: keptNodeId });
  }

  /** `ids`: the JSON list of deleted nodes, which no source offers any more. */
  forgetNodes(ids: string): void {
    const candidates = "entry_json -> '$.candidates'";
    this.#db
      .prepare(
        `UPDATE dictionary_source_states
         SET entry_json = json_set(entry_json, '$.candidates', json(${candidatesWithout(candidates)}))
         WHERE ${offersAny(candidates)}`,
      )
      .run({ ids });
    this.#db
      .prepare(
        `UPDATE dictionary_source_states SET entry_json = json_set(entry_json, '$.targetNodeId', NULL)
         WHERE entry_json ->> '$.targetNodeId' IN (SELECT value FROM json_each(@ids))`,
      )
      .run({ ids });
  }

  /** Every source forgets the word. */
  clear(entry: DictionaryEntry): void {
    this.#db
      .prepare(
        `DELETE FROM dictionary_source_states
         WHERE entry_type = ? AND term_key IN (SELECT value FROM json_each(?))`,
      )
      .run(entry.entryType, toJson(wordKeys(entry)));
  }

  /** With `termKeys`, only what the sources remember of these words. */
  removeSources(sourceIds: readonly string[], termKeys: readonly string[] | null = null): void {
    this.#db
      .prepare(
        `DELETE FROM dictionary_source_states WHERE source_id IN ${LISTED}
         AND (?2 IS NULL OR term_key IN (SELECT value FROM json_each(?2)))`,
      )
      .run(toJson(sourceIds), termKeys && toJson(termKeys));
  }
}
