import type { KeyboardEvent } from "react";
import type { PreviewSheet } from "#api";

export interface Place {
  row: number;
  column: number;
}

const placeOf = (cell: Element): Place => ({
  row: Number(cell.getAttribute("aria-rowindex")) - 1,
  column: Number(cell.getAttribute("aria-colindex")) - 1,
});
const cellsIn = (parent: ParentNode) => [...parent.querySelectorAll("[aria-colindex]")];

/** Where the user's selection begins and ends: it would move if these cells went. */
export function endsOfSelection(table: Element): Place[] {
  const { anchorNode, focusNode } = getSelection()!;
  return cellsIn(table)
    .filter((cell) => cell.contains(anchorNode) || cell.contains(focusNode))
    .map(placeOf);
}

/** Ctrl+A marks the table, not the whole window. */
export function markAll(event: KeyboardEvent): void {
  if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== "a") return;
  event.preventDefault();
  getSelection()!.selectAllChildren(event.currentTarget);
}

/**
 * What spreadsheets misread in plain text: 007 would become 7, an identity card's last digits zeros, and all cells up
 * to the next quotation mark one.
 */
const MISREAD = /^(0\d+$|\d{16,}$|")/;

/** Such cells are marked as text: for Excel and WPS, and for LibreOffice. */
function asHtml(cell: string): string {
  const mark = MISREAD.test(cell) ? ` style="mso-number-format:'\\@'" sdnum="0;0;@"` : "";
  return `<td${mark}>${cell.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</td>`;
}

/**
 * Copies cells as a spreadsheet does. The browser would run them together, and leave out those out of sight:
 * of several rows, all cells are copied. A selection that was begun in the table may end beside it.
 */
export function copyCells(event: ClipboardEvent, table: Element, rows: PreviewSheet["rows"]): void {
  const selection = getSelection()!;
  if (selection.isCollapsed || !table.contains(selection.anchorNode)) return;
  const range = selection.getRangeAt(0);
  const cells = cellsIn(range.cloneContents());
  const last = cells.findLast(({ textContent }) => textContent); // A triple click ends before the next cell's text.
  if (!last) return;
  const [from, to] = [placeOf(cells[0]!), placeOf(last)];
  let copied = rows.slice(from.row, to.row + 1);
  if (range.startContainer === table) copied = rows;
  else if (last === cells[0]) copied = [[last.textContent]];
  else if (copied.length === 1) copied = [copied[0]!.slice(from.column, to.column + 1)];
  const lines = copied.map((line) => line.map((cell) => cell.replace(/\s+/g, " ")));
  event.preventDefault();
  event.clipboardData!.setData("text/plain", lines.map((line) => line.join("\t")).join("\n"));
  // Only where it is needed: of HTML, LibreOffice reads no dates, and one cell would be a table in a letter.
  const all = lines.flat();
  if (all.length === 1 || !all.some((cell) => MISREAD.test(cell))) return;
  const html = lines.map((line) => `<tr>${line.map(asHtml).join("")}</tr>`).join("");
  event.clipboardData!.setData("text/html", `<table>${html}</table>`);
}
