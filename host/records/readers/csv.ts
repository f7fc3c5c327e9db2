/** The rows of a CSV or TSV file that hold anything, their cells trimmed. */
export function csvRows(raw: string): string[][] {
  return [...filledRows(raw)];
}

export function csvToText(raw: string): string {
  return Array.from(filledRows(raw), (row) => row.join(" | ")).join("\n");
}

function* filledRows(raw: string): Generator<string[]> {
  for (const row of parseRows(raw, detectDelimiter(raw))) {
    const cells = row.map((cell) => cell.trim());
    if (cells.some((cell) => cell !== "")) yield cells;
  }
}

const count = (text: string, mark: string | RegExp) => text.split(mark).length - 1;

/**
 * The one of tab, semicolon and comma that alone stands in the header and as often in each row of the first
 * lines; else the most frequent one. Quoted cells and the file's name play no part. A comma between digits may be
 * a decimal one ("1,5;2,5"), so it isn't frequent by that.
 */
function detectDelimiter(raw: string): string {
  const lines = raw.split(/\r\n|\r|\n/, 5).join("\n");
  const head = lines.replace(/(?<![^\t;,\n]) *"[^"]*(?:""[^"]*)*(?:"|$)/g, "");
  const [header = "", ...rows] = head.split("\n").filter((line) => line.trim());
  const [only, ...others] = ["\t", ";", ","].filter((mark) => header.includes(mark));
  if (only && others.length === 0) {
    const columns = count(header, only);
    if (rows.every((row) => count(row, only) >= columns)) return only;
  }
  const [tabs, semicolons] = [count(head, "\t"), count(head, ";")];
  const commas = count(head, /(?<!\d),|,(?!\d)/);
  if (tabs > commas && tabs > semicolons) return "\t";
  return semicolons > commas ? ";" : ",";
}

function* parseRows(raw: string, delimiter: string): Generator<string[]> {
  const special = new RegExp(`["\r\n${delimiter}]`, "g");
  let row: string[] = [];
  let cell = "";
  let isBegun = false;
  let at = 0;
  while (at < raw.length) {
    special.lastIndex = at;
    const end = special.test(raw) ? special.lastIndex - 1 : raw.length;
    const part = raw.slice(at, end);
    cell += part;
    isBegun ||= part.trim() !== "";
    at = end + 1;
    const mark = raw[end];
    if (mark === '"') {
      // Only at a cell's beginning is it a quote; inside it may mean inches.
      const quoted = isBegun ? { text: mark, end: at } : quotedStretch(raw, at);
      cell += quoted.text;
      at = quoted.end;
      isBegun = true;
      continue;
    }
    if (mark === undefined) break;
    row.push(cell);
    cell = "";
    isBegun = false;
    if (mark === delimiter) continue;
    yield row;
    row = [];
    if (mark === "\r" && raw[at] === "\n") at++;
  }
  if (cell || row.length) yield [...row, cell];
}

/** What stands between a double quote and the one that closes it; two in a row mean one. */
function quotedStretch(raw: string, start: number): { text: string; end: number } {
  let text = "";
  for (let at = start; ;) {
    const quote = raw.indexOf('"', at);
    if (quote < 0) return { text: text + raw.slice(at), end: raw.length };
    text += raw.slice(at, quote);
    if (raw[quote + 1] !== '"') return { text, end: quote + 1 };
    text += '"';
    at = quote + 2;
  }
}
