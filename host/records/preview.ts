import { csvRows } from "./csv.ts";
import { decodeText } from "./decode-text.ts";
import { docxToHtml } from "./docx.ts";
import { extensionOf, stemOf } from "./file-names.ts";
import { type Sheet, xlsxSheets } from "./xlsx.ts";

/** What the window's file pane shows of an original that it can't show by itself. */
export type FilePreview =
  | { kind: "sheets"; sheets: Sheet[] }
  | { kind: "html"; html: string }
  | { kind: "none" };

export async function previewFile(name: string, bytes: Uint8Array): Promise<FilePreview> {
  switch (extensionOf(name)) {
    case "xlsx":
    case "xlsm":
      return { kind: "sheets", sheets: xlsxSheets(bytes) };
    case "csv":
    case "tsv":
      return { kind: "sheets", sheets: [{ name: stemOf(name), rows: csvRows(decodeText(bytes)) }] };
    case "docx":
      return { kind: "html", html: await docxToHtml(bytes) };
    default:
      return { kind: "none" };
  }
}
