import { normalizeForMatch } from "#text";
import type { DictionaryEntryType, DictionaryStatus } from "#vocabulary";
import { toJson } from "../sql/columns.ts";
import {
  DICTIONARY,
  type DictionaryCandidate,
  type DictionaryEntry,
  type DictionaryEntryInput,
  joinEntries,
  namedSources,
  wordKeys,
} from "./dictionary-entries.ts";
import {
  reviewDictionary,
  type ReviewOccurrence,
  type SourceReviewStatus,
} from "./dictionary-review.ts";
import {
  candidatesWithout,
  DictionarySourceStates,
  offersAny,
} from "./dictionary-source-states.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { newId, nowIso } from "../ids.ts";
import { sourceKey, writePendingKeys } from "./pending-keys.ts";
import { LISTED } from "../sql/conditions.ts";

const IN_ORDER = "ORDER BY created_at, term, entry_type, scope_domain";

/** The user's words. A pending one is asked once, but reviewed record by record. */
export class SqliteDictionaryStore {
  readonly #db: SqlDatabase;
  readonly #states: DictionarySourceStates;
  readonly #lookup: SqlStatement;

  constructor(db: SqlDatabase) {
    this.#db = db;
    this.#states = new DictionarySourceStates(db);
    this.#lookup = db.prepare(
      `SELECT * FROM user_dictionary
       WHERE (@scopeDomain = '' OR scope_domain = @scopeDomain) AND rowid IN (
         SELECT rowid FROM user_dictionary WHERE status = 'confirmed' AND term = @text
         UNION ALL SELECT rowid FROM user_dictionary INDEXED BY user_dictionary_aliased_idx
         WHERE status = 'confirmed' AND aliases <> '[]' AND instr(aliases, @quoted) AND EXISTS (
           SELECT 1 FROM json_each(CASE WHEN json_valid(aliases) THEN aliases ELSE '[]' END)
           WHERE value = @text
         ))
       ORDER BY version DESC, rowid`,
    );
  }

  /** The confirmed entries for exactly this written form, in one domain when it is given. */
  lookup(text: string, scopeDomain = ""): DictionaryEntry[] {
    return this.#lookup.all({ text, quoted: toJson(text), scopeDomain }).map(DICTIONARY.toRecord);
  }

  /** What the written form stands for, as far as the user has confirmed it. */
  confirmedTargets(text: string): string[] {
    const targets = this.lookup(text).map((entry) => entry.targetNodeId);
    return [...new Set(targets)].filter((target) => target !== null);
  }

  get(entryId: string): DictionaryEntry | null {
    const row = this.#db.prepare("SELECT * FROM user_dictionary WHERE entry_id = ?").get(entryId);
    return row && DICTIONARY.toRecord(row);
  }

  pendingRows(): DictionaryEntry[] {
    return DICTIONARY.select(this.#db, `WHERE status = 'pending' ${IN_ORDER}`);
  }

  /** A superset of the pending entries that these sources show, found by index. */
  #pendingAround(sourceIds: readonly string[]): DictionaryEntry[] {
    return DICTIONARY.select(
      this.#db,
      `WHERE +status = 'pending' AND entry_id IN (
         SELECT entry_id FROM dictionary_keys WHERE key IN ${LISTED}
         UNION ALL
         SELECT entry_json ->> '$.entryId' FROM dictionary_source_states WHERE source_id IN ${LISTED}
       ) ${IN_ORDER}`,
      toJson(sourceIds.map(sourceKey)),
      toJson(sourceIds),
    );
  }

  /** Whether the user is asked about an entry: it has no answer, and isn't skipped wherever it was met. */
  isAsked(entryId: string): boolean {
    const entry = this.get(entryId);
    if (entry?.status !== "pending") return false;
    const states = this.#states.listByWords(wordKeys(entry));
    return pendingIn(reviewDictionary([entry], states, () => true)).length > 0;
  }

  /** The first entries that still wait in at least one record. */
  listPending(limit = 3): DictionaryEntry[] {
    const waiting = new Set(pendingIn(this.reviewOccurrences()).map(({ entry }) => entry.entryId));
    return this.pendingRows()
      .filter((entry) => waiting.has(entry.entryId))
      .slice(0, Math.max(1, limit));
  }

  listConfirmed(limit = 200): DictionaryEntry[] {
    return DICTIONARY.select(
      this.#db,
      "WHERE status = 'confirmed' ORDER BY updated_at DESC, term, scope_domain LIMIT ?",
      Math.max(1, limit),
    );
  }

  /** What waits in one record, with `includeSkipped` also what was skipped there. */
  listPendingBySource(sourceId: string, limit = 50, includeSkipped = false): DictionaryEntry[] {
    const occurrences = this.reviewOccurrences([sourceId]);
    const listed = new Map<string, DictionaryEntry>();
    for (const { entry } of includeSkipped ? occurrences : pendingIn(occurrences)) {
      if (!listed.has(entry.entryId)) listed.set(entry.entryId, entry);
    }
    return [...listed.values()]
      .slice(0, Math.max(1, limit))
      .map((entry) => this.get(entry.entryId) ?? entry);
  }

  /** The same words as the record once proposed them. */
  listProposedBy(sourceId: string): DictionaryEntry[] {
    return this.#states.list([sourceId]).flatMap(({ snapshot }) => snapshot ?? []);
  }

  /** How many words wait in one record. */
  countPendingBySource(sourceId: string): number {
    return this.countPendingBySources([sourceId]).get(sourceId) ?? 0;
  }

  /** The same for many records, or for all; a record where none waits is left out. */
  countPendingBySources(sourceIds?: readonly string[]): Map<string, number> {
    return countWords(this.reviewOccurrences(sourceIds));
  }

  /** The pending entries of one type for this word, however it is written. */
  listPendingByTerm(text: string, entryType: DictionaryEntryType): DictionaryEntry[] {
    return DICTIONARY.select(
      this.#db,
      `WHERE entry_id IN (SELECT entry_id FROM dictionary_keys WHERE key = ?) AND entry_type = ? ${IN_ORDER}`,
      normalizeForMatch(text),
      entryType,
    );
  }

  listUnpresented(limit = 3): DictionaryEntry[] {
    return this.#db
      .prepare(
        `SELECT * FROM user_dictionary WHERE status = 'pending' AND presented_at IS NULL
         ${IN_ORDER} LIMIT ?`,
      )
      .all(Math.max(1, limit))
      .map(DICTIONARY.toRecord);
  }

  markPresented(entryIds: readonly string[]): void {
    this.#db
      .prepare(
        `UPDATE user_dictionary SET presented_at = ?
         WHERE entry_id IN (SELECT value FROM json_each(?))`,
      )
      .run(nowIso(), toJson(entryIds));
  }

  /** What waits for the user in every record, or in some; also what was skipped there. */
  reviewOccurrences(sourceIds?: readonly string[]): ReviewOccurrence[] {
    const isSettled = (snapshot: DictionaryEntry) =>
      this.lookup(snapshot.term).length > 0 ||
      (this.get(snapshot.entryId)?.status ?? "pending") !== "pending";
    const pending = sourceIds ? this.#pendingAround(sourceIds) : this.pendingRows();
    return reviewDictionary(pending, this.#states.list(sourceIds), isSettled, sourceIds);
  }

  /**
   * Writes an entry and returns the id under which it stands: a word has one entry for each domain,
   * type and version, so one that is written under a second id joins the first. What the user has
   * answered never waits again.
   */
  upsert(entry: DictionaryEntryInput): string {
    return this.#db.transaction(() => {
      const given = entry.entryId ? this.get(entry.entryId) : null;
      if (given && isAnswered(given, entry)) return given.entryId;
      const sameWord = this.#entryOfSameWord(entry);
      if (!sameWord || sameWord.entryId === entry.entryId) return this.#write(entry, given);
      if (isAnswered(sameWord, entry)) return sameWord.entryId;
      return this.#write(joinEntries(sameWord, entry), sameWord);
    });
  }

  /** Confirms what the word stands for: a node, or a full name that the user typed. */
  confirm(entryId: string, target: string | null): void {
    this.#answer(entryId, "confirmed", { targetNodeId: target, referentKind: undefined });
  }

  /** After a merge: what stood for the dropped node now stands for the kept one. */
  repointNode(droppedNodeId: string, keptNodeId: string): void {
    this.#db
      .prepare(
        `UPDATE user_dictionary SET
           target_node_id = iif(target_node_id = @dropped, @kept, target_node_id),
           candidates = replace(candidates, @dropped, @kept)
         WHERE target_node_id = @dropped OR instr(candidates, @dropped)`,
      )
      .run({ dropped: droppedNodeId, kept: keptNodeId });
    this.#states.repointNode(droppedNodeId, keptNodeId);
  }

  /** Deleted nodes are no meanings any more, neither confirmed nor offered. */
  forgetNodes(nodeIds: readonly string[]): void {
    const ids = toJson(nodeIds);
    // A confirmed word would go on naming the deleted node, and the user would not be asked again.
    this.#db
      .prepare(
        `DELETE FROM user_dictionary WHERE +status = 'confirmed' AND target_node_id IN ${LISTED}`,
      )
      .run(ids);
    this.#db
      .prepare(`UPDATE user_dictionary SET target_node_id = NULL WHERE target_node_id IN ${LISTED}`)
      .run(ids);
    this.#db
      .prepare(
        `UPDATE user_dictionary SET candidates = ${candidatesWithout("candidates")}
         WHERE candidates <> '[]' AND ${offersAny("candidates")}`,
      )
      .run({ ids });
    this.#states.forgetNodes(ids);
  }

  reject(entryId: string): void {
    this.#answer(entryId, "rejected", {});
  }

  /** What the records remember of the word stays; `clearSourceStates` makes them forget it. */
  remove(entryId: string): void {
    this.#db.prepare("DELETE FROM user_dictionary WHERE entry_id = ?").run(entryId);
  }

  /** Removes an entry; the records in which it waits, or was skipped, keep the other one instead. */
  mergeInto(entryId: string, keptId: string): void {
    this.#db.transaction(() => {
      this.#states.repoint(entryId, keptId);
      this.remove(entryId);
    });
  }

  rememberSource(entry: DictionaryEntry, sourceId: string): void {
    this.#states.remember(entry, sourceId);
  }

  clearSourceStates(entry: DictionaryEntry): void {
    this.#states.clear(entry);
  }

  /** Skips an entry in one record, or brings it back. False when it does not wait there. */
  setSourceState(entryId: string, sourceId: string, status: SourceReviewStatus): boolean {
    return this.#db.transaction(() => {
      const stored = this.get(entryId);
      if (stored && stored.status !== "pending") return false;
      const occurrences = this.reviewOccurrences([sourceId]).map(({ entry }) => entry);
      const entry =
        occurrences.find((each) => each.entryId === entryId) ??
        occurrences.find((each) => stored && isSameWord(each, stored));
      if (!entry) return false;
      this.#states.remember(entry, sourceId);
      this.#states.setStatus(entry, sourceId, status);
      if (status === "pending" && !stored) this.upsert(entry);
      return true;
    });
  }

  /**
   * Forgets records before they are deleted: entries that no other record proposed go with them. With
   * `words`, the records only forget these.
   */
  removeSources(sourceIds: readonly string[], words?: readonly DictionaryEntry[]): void {
    const deleted = new Set<string | null>(sourceIds);
    const keys = words?.flatMap(wordKeys);
    this.#db.transaction(() => {
      const entries = this.#pendingAround(sourceIds).filter(
        (entry) => !keys || wordKeys(entry).some((key) => keys.includes(key)),
      );
      const states = this.#states.listByWords(entries.flatMap(wordKeys));
      const occurrences = reviewDictionary(entries, states, () => true);
      const byEntry = Map.groupBy(occurrences, ({ entry }) => entry.entryId);
      this.#states.removeSources(sourceIds, keys);
      for (const entry of entries) {
        const own = byEntry.get(entry.entryId) ?? [];
        const next = own.find((each) => !deleted.has(each.sourceId));
        if (!next) this.remove(entry.entryId);
        else if (own.some((each) => deleted.has(each.sourceId))) {
          this.upsert(withoutSources(entry, deleted, next.entry));
        }
      }
    });
  }

  #write(entry: DictionaryEntryInput, existing: DictionaryEntry | null): string {
    const entryId = entry.entryId || newId("dict");
    const written = {
      ...entry,
      entryId,
      aliases: entry.aliases?.length ? entry.aliases : existing?.aliases,
      referentKind: entry.status === "confirmed" ? undefined : entry.referentKind,
    };
    DICTIONARY.write(this.#db, written, ["createdAt"]);
    const stored = this.get(entryId)!;
    writePendingKeys(this.#db, stored);
    if (stored.status === "pending") {
      for (const sourceId of namedSources(stored)) this.#states.remember(stored, sourceId);
    }
    return entryId;
  }

  #entryOfSameWord(entry: DictionaryEntryInput): DictionaryEntry | null {
    const row = this.#db
      .prepare(
        `SELECT * FROM user_dictionary
         WHERE term = ? AND scope_domain = ? AND entry_type = ? AND version = ?`,
      )
      .get(entry.term, entry.scopeDomain, entry.entryType, entry.version ?? 1);
    return row && DICTIONARY.toRecord(row);
  }

  #answer(entryId: string, status: DictionaryStatus, answer: Partial<DictionaryEntry>): void {
    this.#db.transaction(() => {
      const entry = this.get(entryId);
      if (!entry) return;
      this.#states.clear(entry);
      this.#write({ ...entry, ...answer, status, updatedAt: nowIso() }, entry);
    });
  }
}

function pendingIn(occurrences: ReviewOccurrence[]): ReviewOccurrence[] {
  return occurrences.filter(({ status }) => status === "pending");
}

function countWords(occurrences: ReviewOccurrence[]): Map<string, number> {
  const words = new Map<string, Set<string>>();
  for (const { sourceId, entry } of pendingIn(occurrences)) {
    if (sourceId === null) continue;
    const word = `${entry.entryType} ${normalizeForMatch(entry.term)}`;
    words.set(sourceId, (words.get(sourceId) ?? new Set()).add(word));
  }
  return new Map([...words].map(([sourceId, distinct]) => [sourceId, distinct.size]));
}

/** A proposal never reopens what the user has decided. */
function isAnswered(existing: DictionaryEntry, entry: DictionaryEntryInput): boolean {
  return existing.status !== "pending" && entry.status === "pending";
}

function isSameWord(one: DictionaryEntry, other: DictionaryEntry): boolean {
  const keys = wordKeys(one);
  return one.entryType === other.entryType && wordKeys(other).some((key) => keys.includes(key));
}

/** The entry without these sources; `next` says what its new primary source proposed. */
function withoutSources(
  entry: DictionaryEntry,
  deleted: ReadonlySet<string | null>,
  next: DictionaryEntry,
): DictionaryEntry {
  const candidates = entry.candidates.flatMap((candidate): DictionaryCandidate[] => {
    if (!candidate.sourceIds) return deleted.has(entry.confirmedFrom) ? [] : [candidate];
    const sourceIds = candidate.sourceIds.filter((id) => !deleted.has(id));
    return sourceIds.length > 0 ? [{ ...candidate, sourceIds }] : [];
  });
  const { confirmedFrom, exampleSpan } = next;
  return { ...entry, candidates, confirmedFrom, exampleSpan };
}
