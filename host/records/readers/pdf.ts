import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { decodeText } from "#text";
import type { TextItem } from "pdfjs-dist/types/src/display/api.d.ts";
import { withoutLookAlikes } from "./look-alikes.ts";
import { addTyped, readTyped } from "./pdf-annotations.ts";

export type PdfText = { text: string; pages: number; title: string | null };

/**
 * The text layer of a PDF; scans have none. `assets` is the folder of the character maps that many
 * Chinese files need, by default the reader's own.
 */
export async function pdfToText(bytes: Uint8Array, assets?: string): Promise<PdfText> {
  const { getDocument, VerbosityLevel } = await loadReader();
  const folder = assets ?? dirname(fileURLToPath(import.meta.resolve("pdfjs-dist/package.json")));
  const loading = getDocument({
    // A copy, and no Buffer: the reader keeps the memory that it gets.
    data: new Uint8Array(bytes),
    cMapUrl: join(folder, "cmaps/"),
    cMapPacked: true,
    standardFontDataUrl: join(folder, "standard_fonts/"),
    useSystemFonts: false,
    disableFontFace: true,
    verbosity: VerbosityLevel.ERRORS,
  });
  try {
    const document = await loading.promise;
    const typed = await readTyped(document);
    const pages: string[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number);
      const { items } = await page.getTextContent();
      const texts = items.filter((item) => "str" in item);
      addTyped(texts, typed.get(number - 1) ?? []);
      pages.push(joinItems(texts).trim());
      page.cleanup();
    }
    const text = withoutLookAlikes(pages.filter(Boolean).join("\n\n"));
    return {
      text: text.replace(COLUMN, (column) => column.replaceAll("\n", "")),
      pages: document.numPages,
      title: await titleOf(document),
    };
  } finally {
    await loading.destroy();
  }
}

/** Vertical text arrives with a line for each character. */
const COLUMN = /^(?:[\u3000-\uD7FF\uFF00-\uFFEF]\n){3,}(?=[\u3000-\uD7FF\uFF00-\uFFEF](?: .)?$)/gm;

type Reader = typeof import("pdfjs-dist");
type PdfDocument = Awaited<ReturnType<Reader["getDocument"]>["promise"]>;

async function loadReader(): Promise<Reader> {
  // The reader wants this class at its start, but only drawing a page uses it.
  Object.assign(globalThis, { DOMMatrix: Object });
  return import("pdfjs-dist/legacy/build/pdf.mjs");
}

async function titleOf(document: PdfDocument): Promise<string | null> {
  try {
    const { info } = await document.getMetadata();
    const title = "Title" in info ? info.Title : null;
    const read = typeof title === "string" ? readTitle(title).trim() : "";
    // What programs write when nobody has named the document.
    return /^(?:untitled)?$/i.test(read) ? null : read;
  } catch {
    return null;
  }
}

/** PDFDocEncoding from the byte 80 (hexadecimal) on; from A1 on it is the same as Latin-1. */
const UPPER = "•†‡…—–ƒ⁄‹›−‰„“”‘’‚™ﬁﬂŁŒŠŸŽıłœšž\0€";

/** Old programs write a title in the computer's legacy encoding, so that "¹ØÓÚ" arrives for 关于. */
function readTitle(title: string): string {
  const codes = Array.from(title, (sign) => {
    const place = UPPER.indexOf(sign);
    return place < 0 ? sign.charCodeAt(0) : 0x80 + place;
  });
  // Four dashes or dots in a row are just that.
  const isForeign = /(?=[\x80-\xFF]{4})[\x80-\xA0]{0,3}[\xA1-\xFF]/.test(
    String.fromCharCode(...codes),
  );
  return isForeign && codes.every((code) => code < 0x100)
    ? decodeText(Uint8Array.from(codes))
    : title;
}

/** Items on one baseline belong to one line. Chinese files often hold an item per character, so nothing is put between them. */
function joinItems(items: TextItem[]): string {
  let text = "";
  let previous: number | null = null;
  for (const { str, transform, height, hasEOL } of items) {
    const baseline: unknown = transform[5];
    if (typeof baseline === "number") {
      const isNewLine =
        previous !== null && Math.abs(baseline - previous) > Math.max(height, 4) / 2;
      if (isNewLine && !text.endsWith("\n")) text += "\n";
      previous = baseline;
    }
    text += str;
    // Where the font changes at a line's end, the reader marks that end by an item of its own.
    if (hasEOL && !text.endsWith("\n")) text += "\n";
  }
  return text;
}
