import { strFromU8, strToU8, zipSync } from "fflate";
import { readEntries } from "./archive.ts";
import { htmlToText } from "./html.ts";
import { formulasToRuns } from "./word-formulas.ts";

/**
 * Fields (such as the numbers of captions), ruby annotations and text in the other direction. The converter
 * doesn't know these elements and would leave out what they hold; a smart tag it looks into.
 */
const UNKNOWN_WRAPPERS = /(<\/?)w:(?:fldSimple|ruby|rubyBase|bdo|dir)(?=[\s/>])/g;

/** The document as HTML, its pictures embedded. */
export async function docxToHtml(bytes: Uint8Array): Promise<string> {
  const { default: mammoth } = await import("mammoth");
  // The converter would unpack even a ZIP bomb, so it gets only parts whose size has been checked.
  const parts = readEntries(bytes, () => true) as Record<string, Uint8Array>;
  for (const [name, part] of Object.entries(parts)) {
    if (/^word\/\w+\.xml$/.test(name)) parts[name] = withKnownWrappers(part);
  }
  const buffer = Buffer.from(zipSync(parts, { level: 0 }));
  return (await mammoth.convertToHtml({ buffer })).value;
}

function withKnownWrappers(part: Uint8Array): Uint8Array {
  const xml = strFromU8(part).replace(UNKNOWN_WRAPPERS, "$1w:smartTag");
  return strToU8(formulasToRuns(xml));
}

export async function docxToMarkdown(bytes: Uint8Array): Promise<string> {
  return htmlToText(await docxToHtml(bytes), { markdown: true }).text;
}
