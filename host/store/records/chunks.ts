import { LISTED, pageLimit } from "../sql/conditions.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { FullTextIndex } from "../search/fulltext.ts";
import { CHUNKS, type ChunkRecord } from "./source-records.ts";
import { tokenizeForIndex } from "../search/tokenizer.ts";

export type ChunkPage = {
  contentVersion?: number | undefined;
  /** Only chunks behind this ordinal. */
  after?: number | undefined;
  limit?: number | undefined;
};

/** How many chunks of a turn are looked at: some 24,000 characters. */
const LONGEST_TURN = 20;

/** The text of the records, in pieces; what the evidence of memories quotes. */
export class SqliteChunkStore {
  readonly #db: SqlDatabase;
  readonly #fullText: FullTextIndex;
  readonly #get: SqlStatement;

  constructor(db: SqlDatabase) {
    this.#db = db;
    this.#fullText = new FullTextIndex(db, "chunk");
    this.#get = db.prepare("SELECT * FROM source_chunks WHERE chunk_id = ?");
  }

  get(chunkId: string): ChunkRecord | null {
    const row = this.#get.get(chunkId);
    return row && CHUNKS.toRecord(row);
  }

  getMany(chunkIds: readonly string[]): Map<string, ChunkRecord> {
    const found = CHUNKS.select(this.#db, `WHERE chunk_id IN ${LISTED}`, JSON.stringify(chunkIds));
    return new Map(found.map((chunk) => [chunk.chunkId, chunk]));
  }

  /** Changes when a record gains or loses a chunk; only the index is read. */
  stampOf(sourceId: string): string {
    return this.#db
      .prepare<{ stamp: string }>(
        `SELECT json_array(count(*), max(content_version), max(rowid)) AS stamp
         FROM source_chunks WHERE source_id = ?`,
      )
      .get(sourceId)!.stamp;
  }

  /** The id and the text of each chunk of a source's current version, without the cost of whole records. */
  textsOf(sourceId: string): [chunkId: string, content: string][] {
    return this.#db
      .prepare(
        "SELECT chunk_id, content FROM source_chunks WHERE source_id = ? AND content_version = ?",
      )
      .values(sourceId, this.currentVersion(sourceId)) as [string, string][];
  }

  /** A source's chunks in their order, of its current content version unless the page names one. */
  listBySource(sourceId: string, page: ChunkPage = {}): ChunkRecord[] {
    const version = page.contentVersion ?? this.currentVersion(sourceId);
    const ofVersion = "WHERE source_id = ? AND content_version = ?";
    if (page.after === undefined && page.limit === undefined) {
      return CHUNKS.select(this.#db, `${ofVersion} ORDER BY ordinal`, sourceId, version);
    }
    return CHUNKS.select(
      this.#db,
      `${ofVersion} AND ordinal > ? ORDER BY ordinal LIMIT ?`,
      sourceId,
      version,
      page.after ?? -1,
      pageLimit(page.limit ?? 50, 500),
    );
  }

  /** All chunks of a content version from an ordinal on: what is new in a record that grows. */
  listFrom(sourceId: string, contentVersion: number, ordinal: number): ChunkRecord[] {
    return CHUNKS.select(
      this.#db,
      "WHERE source_id = ? AND content_version = ? AND ordinal >= ? ORDER BY ordinal",
      sourceId,
      contentVersion,
      ordinal,
    );
  }

  /** What a message of a session is in its saved conversation. */
  listByTurn(sessionId: string, turnId: string): ChunkRecord[] {
    const ids = this.#db
      .prepare<{ chunk_id: string }>(
        `SELECT chunk_id FROM sources JOIN source_chunks USING (source_id, content_version)
         WHERE origin_session_id = ? AND media_type = 'conversation' AND anchor ->> 'turnId' = ?
         ORDER BY ordinal`,
      )
      .all(sessionId, turnId)
      .map((row) => row.chunk_id);
    return [...this.getMany(ids).values()];
  }

  /** How many characters a content version has. */
  textLength(sourceId: string, contentVersion: number): number {
    const row = this.#db
      .prepare<{ length: number }>(
        `SELECT COALESCE(SUM(LENGTH(content)), 0) AS length FROM source_chunks
         WHERE source_id = ? AND content_version = ?`,
      )
      .get(sourceId, contentVersion);
    return row?.length ?? 0;
  }

  /** The ids of the present chunks of several sources. */
  listIds(sourceIds: readonly string[]): string[] {
    return this.#db
      .prepare<{ chunk_id: string }>(
        `SELECT chunk_id FROM sources JOIN source_chunks USING (source_id, content_version)
         WHERE source_id IN ${LISTED}`,
      )
      .all(JSON.stringify(sourceIds))
      .map((row) => row.chunk_id);
  }

  /** For each of the chunks with which an assistant answers, the turn that it answers. */
  turnsAnsweredBy(chunkIds: readonly string[]): Map<string, string[]> {
    const before = (ordinal: string, isAssistant: string) => `
      SELECT ordinal FROM source_chunks
      WHERE source_id = answer.source_id AND content_version = answer.content_version
        AND ordinal BETWEEN ${ordinal} - ${LONGEST_TURN} AND ${ordinal} - 1
        AND (speaker_role = 'assistant') = ${isAssistant}
      ORDER BY ordinal DESC LIMIT 1`;
    const rows = this.#db
      .prepare<{ answer_id: string; chunk_id: string }>(
        `SELECT answer.chunk_id AS answer_id, turn.chunk_id
         FROM (
           SELECT *, (${before("answer.ordinal", "FALSE")}) AS turn_end FROM source_chunks answer
           WHERE chunk_id IN ${LISTED} AND speaker_role = 'assistant'
         ) answer CROSS JOIN source_chunks turn USING (source_id, content_version)
         WHERE turn.ordinal <= turn_end
           AND turn.ordinal > COALESCE((${before("turn_end", "TRUE")}), turn_end - ${LONGEST_TURN})`,
      )
      .all(JSON.stringify(chunkIds));
    const turns = Map.groupBy(rows, (row) => row.answer_id);
    return new Map(turns.entries().map(([id, turn]) => [id, turn.map((row) => row.chunk_id)]));
  }

  /** What is kept of a record's text as it was before or after this content version. */
  listOtherVersions(sourceId: string, contentVersion: number): ChunkRecord[] {
    return CHUNKS.select(
      this.#db,
      "WHERE source_id = ? AND content_version <> ? ORDER BY content_version, ordinal",
      sourceId,
      contentVersion,
    );
  }

  currentVersion(sourceId: string): number {
    const source = this.#db
      .prepare<{ content_version: number }>(
        "SELECT content_version FROM sources WHERE source_id = ?",
      )
      .get(sourceId);
    return source?.content_version ?? 1;
  }

  /** Writes all of them or none. An existing chunk is overwritten, except for its creation time. */
  insertMany(chunks: readonly ChunkRecord[]): void {
    this.#db.transaction(() => {
      for (const chunk of chunks) {
        CHUNKS.write(this.#db, chunk, ["createdAt"]);
        this.#fullText.put(chunk.chunkId, tokenizeForIndex(chunk.content), chunk.sourceId);
      }
    });
  }

  /**
   * Deletes a source's chunks, of one content version when it is given, and tells how many. Those that are
   * kept stay readable, but search finds none of them.
   */
  deleteBySource(
    sourceId: string,
    contentVersion?: number,
    keptIds: readonly string[] = [],
  ): number {
    return this.#db.transaction(() => {
      const chunkIds = this.#db
        .prepare<{ chunk_id: string }>(
          `SELECT chunk_id FROM source_chunks WHERE source_id = @sourceId
           AND (@contentVersion IS NULL OR content_version = @contentVersion)`,
        )
        .all({ sourceId, contentVersion })
        .map((chunk) => chunk.chunk_id);
      this.#fullText.remove(chunkIds);
      const kept = new Set(keptIds);
      return this.#db
        .prepare(`DELETE FROM source_chunks WHERE chunk_id IN ${LISTED}`)
        .run(JSON.stringify(chunkIds.filter((id) => !kept.has(id)))).changes;
    });
  }

  /** The chunk stays readable, but search no longer finds it. */
  dropFts(chunkId: string): void {
    this.#fullText.remove([chunkId]);
  }

  /** Replaces a chunk's text, for redaction. One that was taken out of search stays out. */
  rewriteContent(chunkId: string, content: string): void {
    this.#db.transaction(() => {
      const chunk = this.#db
        .prepare<{ source_id: string | null }>(
          "UPDATE source_chunks SET content = ? WHERE chunk_id = ? RETURNING source_id",
        )
        .get(content, chunkId);
      if (!chunk || !this.#fullText.has(chunkId)) return;
      this.#fullText.remove([chunkId]);
      this.#fullText.put(chunkId, tokenizeForIndex(content), chunk.source_id);
    });
  }
}
