import { literal } from "./formulas.ts";

/** A line that opens a hundred quotes or lists at once; a rule of "- - -" opens none. */
const DEEP_LINE =
  /^(?![ \t]*([-*])(?:[ \t]*\1)*[ \t]*$)(?:[ \t]*(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])){100}.*/gm;

/** The line below the header of a very wide table, and the rows below that. */
const WIDE_TABLE = /^([ \t]*\|?(?:[ \t]*:?-+:?[ \t]*\|){50,}.*)((?:\n.*\S.*)*)/gm;

/** Cells that a table's short rows may lack: each is drawn all the same. */
const MOST_EMPTY_CELLS = 50_000;

/** Looking for the end of an address, the parser starts anew at each of these. */
const PUNCTUATION_RUN = /[!"&'),.:;<>?\]}]{1000}(?=\S)/g;

function flattenTable(table: string, rule: string, rows: string): string {
  const cells = rule.split("|").length * rows.split("\n").length;
  return cells - table.length > MOST_EMPTY_CELLS ? literal(rule) + rows : table;
}

/** Shows what would hold the parser for seconds, or end it, as it is written. Ordinary texts stay as they are. */
export function spareParser(text: string): string {
  const flat = text.replace(DEEP_LINE, literal).replace(WIDE_TABLE, flattenTable);
  return /https?:|www\./i.test(flat) ? flat.replace(PUNCTUATION_RUN, "$& ") : flat;
}
