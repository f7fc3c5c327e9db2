/*
 * Replaces quotations and cuts links in memories, operation snapshots, settings and the dictionary
 * when sources are deleted. It first collects the evidence and contributions of those sources,
 * because its own updates clear the source_id they are found by. The ids gathered there decide
 * which further texts are scrubbed: those that name a deleted source or evidence id, and the
 * versions of memories that were touched. The helpers share one path, which parses the JSON, swaps
 * quotations for the marker and serialises it again. No transaction is opened here, so the steps
 * stand or fall together only inside one of the caller's.
 */
import { parseJson, toJson } from "../sql/columns.ts";
import { LISTED } from "../sql/conditions.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import { nowIso } from "../ids.ts";
import { changeQuotes } from "./stored-quotes.ts";
import { holdsQuotes } from "../schema/schema-check.ts";
import { settingsThat } from "../setting-keys.ts";

/** Stands for every quotation of a deleted record. Readers know it by the text "source_deleted" inside. */
export const DELETED_SOURCE_QUOTE = "■■■（原文已删 · source_deleted）";

/** Settings that say nothing without their record. */
const DEPENDENT_SETTINGS = settingsThat(({ goesWith }) => goesWith?.includes("record") === true);

/**
 * Each key serves as a prefix: with a: and b: the condition reads key NOT GLOB 'a:*' AND key NOT
 * GLOB 'b:*'. Settings ruled out this way are not loaded by scrubSettings at all.
 */
const MAY_NAME_RECORDS = settingsThat(({ namesNoRecord }) => namesNoRecord === true)
  .map((key) => `key NOT GLOB '${key}*'`)
  .join(" AND ");

/**
 * Removes every readable trace of sources that are about to be deleted from the rows that outlive
 * them. With `keepStructure` their evidence stays active, as proof that there was a source.
 */
export function detachDeletedSources(
  db: SqlDatabase,
  sourceIds: string[],
  keepStructure: boolean,
): void {
  const now = nowIso();
  const sources = toJson(sourceIds);
  const evidence = db
    .prepare<{ id: string; kind: string; memory: string }>(
      `SELECT evidence_id AS id, memory_kind AS kind, memory_id AS memory
       FROM memory_evidence WHERE source_id IN ${LISTED}`,
    )
    .all(sources);
  const contributions = db
    .prepare<{ id: string; kind: string; memory: string; assertion: string; source: string }>(
      `SELECT contrib_id AS id, memory_kind AS kind, memory_id AS memory, assertion_json AS assertion,
         source_id AS source
       FROM memory_contributions WHERE source_id IN ${LISTED}`,
    )
    .all(sources);
  // Evidence ids count as well as source ids, since a stored text may cite a piece of evidence
  // without naming its source.
  const deletedIds = new Set([...sourceIds, ...evidence.map(({ id }) => id)]);
  const memories = [...evidence, ...contributions];

  const detachContribution = db.prepare(
    `UPDATE memory_contributions SET assertion_json = ?, run_id = NULL, source_id = NULL,
       content_version = NULL, coverage_json = '{"anchors":[]}', updated_at = ?
     WHERE contrib_id = ?`,
  );
  for (const { id, assertion, source } of contributions) {
    // The source id was read before this update clears the column, and lives on in the assertion's
    // deletedSourceIds.
    detachContribution.run(detachedAssertion(assertion, source), now, id);
  }
  // With keepStructure the status stays what it was, so a row that was already retired is not
  // revived; without it the rows become retired. Quote and position go in both cases.
  db.prepare(
    `UPDATE memory_evidence SET quote = ?, source_id = NULL, content_version = NULL,
       chunk_id = NULL, span_start = NULL, span_end = NULL, status = iif(?, status, 'retired')
     WHERE source_id IN ${LISTED}`,
  ).run(DELETED_SOURCE_QUOTE, keepStructure, sources);

  // Kind and id are joined just as scrubTexts joins them in SQL, so kind node and id n1 give
  // noden1 on both sides. A change to one has to be made to the other.
  const isOfMemory = new Set(memories.map(({ kind, memory }) => kind + memory));
  scrubTexts(db, "memory_contributions", "assertion_json", (text) => mentions(text, deletedIds));
  scrubTexts(
    db,
    "memory_versions",
    "projection_json",
    (text, memory) => isOfMemory.has(memory) || mentions(text, deletedIds),
  );
  // Memory ids are added because a snapshot may list a memory as its target and name neither
  // source nor evidence.
  scrubOperations(db, [...deletedIds, ...memories.map(({ memory }) => memory)]);
  scrubSettings(db, deletedIds, now);

  db.prepare(
    `UPDATE user_dictionary SET example_span = '', confirmed_from = NULL
     WHERE confirmed_from IN ${LISTED}`,
  ).run(sources);
  db.prepare(`DELETE FROM graph_events WHERE source_id IN ${LISTED}`).run(sources);
}

function detachedAssertion(text: string, sourceId: string): string {
  const assertion = scrubbed(parseJson<Record<string, unknown>>(text, {}));
  const attributes = (assertion["attributes"] ?? {}) as Record<string, unknown>;
  const earlier = attributes["deletedSourceIds"];
  // Ids from earlier deletions are kept and repeats dropped: [s1] and then s2 give [s1, s2], and
  // s2 again changes nothing. Anything but an array counts as empty.
  const deletedSourceIds = [...new Set([...(Array.isArray(earlier) ? earlier : []), sourceId])];
  return toJson({
    ...assertion,
    attributes: { ...attributes, deletedSourceIds, originalSourceDeleted: true },
  });
}

/** Scrubs the JSON texts of a column that the rule picks, given each text and the memory it belongs to. */
function scrubTexts(
  db: SqlDatabase,
  table: "memory_contributions" | "memory_versions",
  column: string,
  isMeant: (text: string, memory: string) => boolean,
): void {
  const rows = db.prepare<{ id: number; text: string; memory: string }>(
    `SELECT rowid AS id, ${column} AS text, memory_kind || memory_id AS memory
     FROM ${table} WHERE ${holdsQuotes(column)}`,
  );
  // Writing waits until the reading has ended, because SQLite leaves open whether a running SELECT
  // sees rows that are updated under it. Only the changed texts are held in memory meanwhile.
  const changed: [text: string, rowId: number][] = [];
  for (const { id, text, memory } of rows.iterate()) {
    if (!isMeant(text, memory)) continue;
    const clean = scrubbedText(text);
    if (clean !== text) changed.push([clean, id]);
  }
  const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`);
  for (const change of changed) update.run(...change);
}

function scrubOperations(db: SqlDatabase, targets: string[]): void {
  // The list is bound twice, once for the targets array and once for the sourceId in the state
  // after the operation; either match is enough.
  const touched = db
    .prepare<{ id: string; before: string; after: string }>(
      `SELECT snapshot_id AS id, before_state AS before, after_state AS after
       FROM operation_snapshots
       WHERE EXISTS (SELECT 1 FROM json_each(targets) AS target WHERE target.value IN ${LISTED})
         OR after_state ->> 'sourceId' IN ${LISTED}`,
    )
    .all(toJson(targets), toJson(targets));
  const update = db.prepare(
    `UPDATE operation_snapshots SET before_state = ?, after_state = ?, request_text = ?
     WHERE snapshot_id = ?`,
  );
  for (const { id, before, after } of touched) {
    // The request text is replaced whole, whatever it says, while in the two states only the
    // quotations change.
    update.run(scrubbedText(before), scrubbedText(after), DELETED_SOURCE_QUOTE, id);
  }
}

function scrubSettings(db: SqlDatabase, deletedIds: ReadonlySet<string>, now: string): void {
  const settings = db.prepare<{ key: string; value: string }>(
    `SELECT key, value FROM settings WHERE ${MAY_NAME_RECORDS}`,
  );
  const remove = db.prepare("DELETE FROM settings WHERE key = ?");
  const update = db.prepare("UPDATE settings SET value = ?, updated_at = ? WHERE key = ?");
  for (const { key, value } of settings.all()) {
    // The key is searched too, as the id may stand there alone. The space keeps the end of the key
    // and the start of the value from running into one word.
    if (!mentions(`${key} ${value}`, deletedIds)) continue;
    if (DEPENDENT_SETTINGS.some((prefix) => key.startsWith(prefix))) remove.run(key);
    else update.run(scrubbedText(value), now, key);
  }
}

/** Compares whole ids, so that the time depends on the text alone, however many ids were deleted. */
function mentions(text: string, ids: ReadonlySet<string>): boolean {
  // A word is a run of ASCII letters, digits, underscores and hyphens: chunk:ab-1 gives chunk and
  // ab-1, and the id ab-1 is not found in ab-12. An id with other characters in it would not
  // match.
  for (const [word] of text.matchAll(/[\w-]+/g)) if (ids.has(word)) return true;
  return false;
}

function scrubbedText(json: string): string {
  return toJson(scrubbed(parseJson<unknown>(json, null)));
}

/** The value with the marker in place of each quotation. */
function scrubbed<T>(value: T): T {
  return changeQuotes(value, { words: () => DELETED_SOURCE_QUOTE });
}
