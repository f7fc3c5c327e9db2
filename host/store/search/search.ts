import { LISTED } from "../sql/conditions.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { fullTextTables, type FullTextKind } from "../schema/schema-search.ts";
import { buildMatchExpression } from "./tokenizer.ts";

export type SearchHit = {
  kind: FullTextKind;
  id: string;
  /** The bm25 score: negative, and the smaller the better. */
  rank: number;
  /** The text as it is indexed; a term stands in it just where it stands in the text (see countHits). */
  tokens: string;
};

/** Hits, best first. */
export type SearchPage = { items: SearchHit[]; more: boolean };

export type SearchPageOptions = {
  limit: number;
  offset?: number | undefined;
  /** Only chunks of these records; of all when there are none. Nodes and events belong to no one record. */
  sourceIds?: readonly string[] | undefined;
};

/** Searches what is written in the memory. Whoever asks decides how good a hit must be. */
export class SqliteSearchStore {
  readonly #db: SqlDatabase;
  readonly #exactNodes: SqlStatement<{ node_id: string }>;

  constructor(db: SqlDatabase) {
    this.#db = db;
    this.#exactNodes = db.prepare(
      `SELECT node_id FROM graph_nodes WHERE visibility <> 'hidden'
       AND node_id IN (SELECT node_id FROM node_names WHERE name_key = ?) ORDER BY rowid`,
    );
  }

  nodes(terms: readonly string[], options: SearchPageOptions): SearchPage {
    return this.#page("node", terms, options);
  }

  chunks(terms: readonly string[], options: SearchPageOptions): SearchPage {
    return this.#page("chunk", terms, options);
  }

  events(terms: readonly string[], options: SearchPageOptions): SearchPage {
    return this.#page("event", terms, options);
  }

  /** The nodes, not hidden, that are called exactly so; the phrase is in normal form. */
  exactNodes(phrase: string): string[] {
    return this.#exactNodes.all(phrase).map((row) => row.node_id);
  }

  #page(kind: FullTextKind, terms: readonly string[], options: SearchPageOptions): SearchPage {
    const expression = buildMatchExpression(terms);
    if (expression === null) return { items: [], more: false };
    const { table, id } = fullTextTables[kind];
    const limit = Math.max(Math.trunc(options.limit) || 1, 1);
    const offset = Math.max(Math.trunc(options.offset ?? 0) || 0, 0);
    const sourceIds =
      kind === "chunk" && options.sourceIds?.length ? [JSON.stringify(options.sourceIds)] : [];
    const isWanted =
      sourceIds.length > 0
        ? `EXISTS (SELECT 1 FROM fulltext_rows WHERE row_id = ${table}.rowid AND source_id IN ${LISTED})`
        : `+rowid NOT IN (SELECT row_id FROM fulltext_rows WHERE kind = '${kind}' AND item_id IS NULL)`;
    // One row more tells whether there are more. Only row ids are sorted; the page alone is read.
    const rows = this.#db
      .prepare<Omit<SearchHit, "kind">>(
        `SELECT ${id} AS id, score AS rank, tokens FROM (
           SELECT rowid AS place, bm25(${table}) AS score FROM ${table} WHERE ${table} MATCH ?
           AND ${isWanted} ORDER BY score, place LIMIT ? OFFSET ?
         ) CROSS JOIN ${table} ON ${table}.rowid = place ORDER BY score, place`,
      )
      .all(expression, ...sourceIds, limit + 1, offset);
    const items = rows.slice(0, limit).map((row) => ({ kind, ...row }));
    return { items, more: rows.length > limit };
  }
}
