import { isAscii } from "#text";
import { LISTED } from "../sql/conditions.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import type { FullTextKind } from "../schema/schema-search.ts";
import { wordingsOfDay } from "./days.ts";
import { LETTER, tokenizeQuery } from "./tokenizer.ts";

// 茶, 妈 and 3月8日 are whole words to a reader, but the index holds no lone characters. For a query of nothing
// else the texts themselves are looked through.

/** Of records only the current version. */
const TEXTS: Record<FullTextKind, string> = {
  chunk: `SELECT chunk_id AS id, content AS text, source_id AS sourceId FROM source_chunks
    WHERE content LIKE ? ESCAPE '\\' AND content_version = ifnull(
      (SELECT content_version FROM sources WHERE source_id = source_chunks.source_id), content_version)`,
  node: `SELECT node_id AS id, search_text AS text, NULL AS sourceId FROM graph_nodes
    WHERE search_text LIKE ? ESCAPE '\\'`,
  event: `SELECT event_id AS id, title || ' ' || body AS text, NULL AS sourceId FROM memory_events
    WHERE title || ' ' || body LIKE ? ESCAPE '\\'`,
};

/** So many rows are looked through before the clock is read again. */
const PORTION = 5000;
/** In milliseconds. That is enough for some hundred thousand pages of text. */
const TIME_LIMIT = 2000;

/** When a search that begins now has to be over, whatever kinds of text it looks through. */
export function endOfPlainSearch(): number {
  return performance.now() + TIME_LIMIT;
}

export type PlainSearchOptions = {
  /** See endOfPlainSearch. */
  end: number;
  limit?: number | undefined;
  /** Only chunks of these records; of all when there are none. */
  sourceIds?: readonly string[] | undefined;
};

/** What has the phrase, the newest first. */
export type PlainSearchResult = {
  items: { id: string; sourceId: string | null }[];
  /** The time was over before the oldest texts were looked through. */
  isOutOfTime: boolean;
};

/** Nobody writes more lone characters in a row. */
const LONGEST_PHRASE = 100;

/**
 * What a query asks for that has no term for the index; null when it has one, or nothing to look for. A lone
 * Latin letter is no word yet: somebody is typing one. Of 12月26日 the index holds both numbers, but they stand
 * in very many texts.
 */
export function plainPhrase(query: string): string | null {
  if (query.length > LONGEST_PHRASE) return null;
  const phrase = /[\p{L}\p{N}](?:.*[\p{L}\p{N}]\p{M}*)?/su.exec(query.normalize("NFC"))?.[0];
  if (!phrase || isAscii(phrase)) return null;
  return wordingsOfDay(phrase) || tokenizeQuery(query).length === 0 ? phrase : null;
}

/** Looks through all texts of a kind. Not for the host's event loop, unless the library is small. */
export function searchPlainText(
  db: SqlDatabase,
  kind: FullTextKind,
  phrase: string,
  { end, limit = Infinity, sourceIds = [] }: PlainSearchOptions,
): PlainSearchResult {
  const ofRecords = kind === "chunk" && sourceIds.length > 0;
  const rows = db.prepare<{ id: string; text: string; sourceId: string | null }>(
    `${TEXTS[kind]} AND rowid > ? AND rowid <= ?
     ${ofRecords ? `AND source_id IN ${LISTED}` : ""} ORDER BY rowid DESC`,
  );
  const day = wordingsOfDay(phrase);
  const parts = day ? phrase.match(/[1-9]\d?/g)! : [phrase.replaceAll(/[\\%_]/g, "\\$&")];
  const pattern = `%${parts.join("%")}%`;
  const whole = day ?? wholePhrase(phrase);
  const items: PlainSearchResult["items"] = [];
  for (let last = lastRow(db, kind); last > 0; last -= PORTION) {
    if (performance.now() > end) return { items, isOutOfTime: true };
    const wanted = ofRecords ? [JSON.stringify(sourceIds)] : [];
    for (const { id, text, sourceId } of rows.iterate(pattern, last - PORTION, last, ...wanted)) {
      if (whole.test(text)) items.push({ id, sourceId });
      if (items.length === limit) return { items, isOutOfTime: false };
    }
  }
  return { items, isOutOfTime: false };
}

function lastRow(db: SqlDatabase, kind: FullTextKind): number {
  const table = { chunk: "source_chunks", node: "graph_nodes", event: "memory_events" }[kind];
  return (
    db.prepare<{ last: number | null }>(`SELECT max(rowid) AS last FROM ${table}`).get()!.last ?? 0
  );
}

/** 2月3日 isn't meant by 12月3日. */
function wholePhrase(phrase: string): RegExp {
  const beginsWord = new RegExp(`^${LETTER}`, "u").test(phrase);
  const endsWord = new RegExp(`${LETTER}$`, "u").test(phrase);
  const before = beginsWord ? `(?<!${LETTER})` : "";
  const after = endsWord ? `(?!${LETTER})` : "";
  return new RegExp(before + RegExp.escape(phrase) + after, "iu");
}
