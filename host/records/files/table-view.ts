import { lineEnd } from "../chunks/lines.ts";

/**
 * A text of tables with only the first rows of each, for a model; null when no table is longer
 * than that. A line "# …" begins a table, its next line is the header.
 */
export function tableHeadView(text: string, rowsPerTable: number): string | null {
  const limit = Math.max(1, Math.floor(rowsPerTable));
  const view: string[] = [];
  let blanks: string[] = [];
  let hasHeader = false;
  let rows = 0;
  let isCut = false;

  const endTable = () => {
    if (rows > limit) {
      view.push(`…(本表共 ${rows} 行,只列前 ${limit} 行)`);
      isCut = true;
    }
    hasHeader = false;
    rows = 0;
  };

  for (let start = 0; start <= text.length;) {
    const end = lineEnd(text, start);
    const line = text.slice(start, end);
    start = end + 1;
    if (!line.trim()) {
      blanks.push(line);
      continue;
    }
    const isTitle = line.startsWith("# ");
    if (isTitle) endTable();
    for (const blank of blanks) view.push(blank);
    blanks = [];
    if (!isTitle && hasHeader) rows++;
    if (rows <= limit) view.push(line);
    hasHeader = !isTitle;
  }
  endTable();
  return isCut ? [...view, ...blanks].join("\n") : null;
}
