import { zipSync } from "fflate";
import { readEntries } from "./archive.ts";
import { htmlToText } from "./html.ts";

/** The document as HTML, its pictures embedded. */
export async function docxToHtml(bytes: Uint8Array): Promise<string> {
  const { default: mammoth } = await import("mammoth");
  // The converter would unpack whatever it is given: it gets parts that are known to be of sound size.
  const parts = readEntries(bytes, () => true);
  const buffer = Buffer.from(zipSync(parts as Record<string, Uint8Array>, { level: 0 }));
  return (await mammoth.convertToHtml({ buffer })).value;
}

export async function docxToMarkdown(bytes: Uint8Array): Promise<string> {
  return htmlToText(await docxToHtml(bytes), { markdown: true }).text;
}
