import { LISTED } from "../sql/conditions.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { fullTextTables, type FullTextKind } from "../schema/schema-search.ts";
import { searchPlainText, type PlainSearchOptions, type PlainSearchResult } from "./plain-text.ts";
import { buildMatchExpression, buildRankedExpressions } from "./tokenizer.ts";

export type SearchHit = {
  kind: FullTextKind;
  id: string;
  /** Its place among the hits, from 1 on; not a whole number for what only has a name with a number. */
  place: number;
  /** Reads the text as it is indexed; a term stands in it just where it stands in the text (see countHits). */
  tokens: () => string;
};

/** Hits, best first. */
export type SearchPage = { items: SearchHit[]; more: boolean };

export type SearchPageOptions = {
  limit: number;
  /** Only chunks of these records; of all when there are none. Nodes and events belong to no one record. */
  sourceIds?: readonly string[] | undefined;
};

/** Searches what is written in the memory. Whoever asks decides how good a hit must be. */
export class SqliteSearchStore {
  readonly #db: SqlDatabase;
  readonly #exactNodes: SqlStatement<{ ids: string }>;

  constructor(db: SqlDatabase) {
    this.#db = db;
    // A name may stand on thousands of nodes, so none of their rows is read.
    this.#exactNodes = db.prepare(
      `SELECT json_group_array(node_id) AS ids FROM (
         SELECT node_id FROM node_names WHERE name_key = ?
         AND node_id NOT IN (SELECT node_id FROM graph_nodes WHERE visibility = 'hidden')
         ORDER BY node_id
       )`,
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

  /** The nodes, not hidden, that are called exactly so, in the order of their ids; the phrase is in normal form. */
  exactNodes(phrase: string): string[] {
    return JSON.parse(this.#exactNodes.get(phrase)!.ids) as string[];
  }

  /** The oldest and the newest items with a term, so many of each: however many have it, that takes no longer. */
  idsWith(kind: FullTextKind, term: string, count: number): string[] {
    const { table } = fullTextTables[kind];
    const ids = ["ASC", "DESC"].flatMap((order) =>
      this.#db
        .prepare<{ id: string }>(
          `SELECT item_id AS id FROM ${table} CROSS JOIN fulltext_rows ON row_id = ${table}.rowid
           WHERE ${table} MATCH ? AND item_id IS NOT NULL ORDER BY ${table}.rowid ${order} LIMIT ?`,
        )
        .all(buildMatchExpression([term]), count),
    );
    return [...new Set(ids.map(({ id }) => id))];
  }

  /** Looks for a phrase in the texts themselves (see plainPhrase). */
  plain(kind: FullTextKind, phrase: string, options: PlainSearchOptions): PlainSearchResult {
    return searchPlainText(this.#db, kind, phrase, options);
  }

  #page(kind: FullTextKind, terms: readonly string[], options: SearchPageOptions): SearchPage {
    const { table } = fullTextTables[kind];
    const limit = Math.max(Math.trunc(options.limit) || 1, 1);
    const sourceIds =
      kind === "chunk" && options.sourceIds?.length ? [JSON.stringify(options.sourceIds)] : [];
    const isWanted =
      sourceIds.length > 0
        ? `EXISTS (SELECT 1 FROM fulltext_rows WHERE row_id = ${table}.rowid AND source_id IN ${LISTED})`
        : `+rowid NOT IN (SELECT row_id FROM fulltext_rows WHERE kind = '${kind}' AND item_id IS NULL)`;
    // One row more tells whether there are more. Only row ids are sorted, and no text is read yet.
    const best = this.#db.prepare<{ id: string; row: number }>(
      `SELECT item_id AS id, row FROM (
         SELECT rowid AS row, bm25(${table}) AS score FROM ${table} WHERE ${table} MATCH ?
         AND ${isWanted} ORDER BY score, row LIMIT ?
       ) CROSS JOIN fulltext_rows ON row_id = row ORDER BY score, row`,
    );
    // After the second of the words, names with a number take turns with them.
    const found = buildRankedExpressions(terms).flatMap((expression, list) =>
      best
        .all(expression, ...sourceIds, limit + 1)
        .map((hit, index) => ({ ...hit, place: index + 1 + list * 1.5 })),
    );
    const inOrder = found.toSorted((a, b) => a.place - b.place);
    const rows = Array.from(Map.groupBy(inOrder, ({ id }) => id).values(), ([first]) => first!);
    const text = this.#db.prepare<{ tokens: string }>(
      `SELECT tokens FROM ${table} WHERE rowid = ?`,
    );
    const items = rows.slice(0, limit).map(({ id, row, place }) => {
      return { kind, id, place, tokens: () => text.get(row)?.tokens ?? "" };
    });
    return { items, more: rows.length > limit };
  }
}
