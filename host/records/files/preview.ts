import { decodeText } from "#text";
import { csvRows } from "../readers/csv.ts";
import { docxToHtml } from "../readers/docx.ts";
import { extensionOf, stemOf } from "./file-names.ts";
import { type Sheet, xlsxSheets } from "../readers/xlsx.ts";

/** What the window's file pane shows of an original that it can't show by itself. */
export type FilePreview =
  | { kind: "sheets"; sheets: Sheet[] }
  | { kind: "html"; html: string }
  | { kind: "none" };

type Reader = (bytes: Uint8Array, name: string) => FilePreview | Promise<FilePreview>;

const workbook: Reader = (bytes) => ({ kind: "sheets", sheets: xlsxSheets(bytes) });
const table: Reader = (bytes, name) => {
  return { kind: "sheets", sheets: [{ name: stemOf(name), rows: csvRows(decodeText(bytes)) }] };
};

const READERS: Partial<Record<string, Reader>> = {
  xlsx: workbook,
  xlsm: workbook,
  csv: table,
  tsv: table,
  docx: async (bytes) => ({ kind: "html", html: await docxToHtml(bytes) }),
};

export function previewReader(name: string): Reader | undefined {
  return READERS[extensionOf(name)];
}
