import { strFromU8, strToU8, zipSync } from "fflate";
import { readEntries } from "./archive.ts";
import { htmlToText } from "./html.ts";
import { formulasToRuns } from "./word-formulas.ts";

/**
 * What the converter doesn't know, under names that it does: it would leave out all that these elements hold, and
 * join the words around a break or tab.
 */
const OTHER_NAMES: [known: string, unknown: RegExp][] = [
  // Fields (such as the numbers of captions), ruby annotations, text in the other direction, shapes.
  [
    "w:smartTag",
    /(?<=<\/?)(?:w:(?:fldSimple|ruby|rubyBase|bdo|dir)|v:(?:oval|polyline|arc|curve|line))(?=[\s/>])/g,
  ],
  ["w:br", /(?<=<\/?)w:cr(?=[\s/>])/g],
  ["w:tab", /(?<=<\/?)w:ptab(?=[\s/>])/g],
];

/** The document as HTML, its pictures embedded. */
export async function docxToHtml(bytes: Uint8Array): Promise<string> {
  const { default: mammoth } = await import("mammoth");
  // The converter would unpack even a ZIP bomb, so it gets only parts whose size has been checked.
  const parts = readEntries(bytes, () => true) as Record<string, Uint8Array>;
  for (const [name, part] of Object.entries(parts)) {
    if (/^word\/\w+\.xml$/.test(name)) parts[name] = withKnownNames(part);
  }
  const buffer = Buffer.from(zipSync(parts, { level: 0 }));
  return (await mammoth.convertToHtml({ buffer })).value;
}

function withKnownNames(part: Uint8Array): Uint8Array {
  let xml = strFromU8(part);
  for (const [known, unknown] of OTHER_NAMES) xml = xml.replace(unknown, known);
  return strToU8(formulasToRuns(xml));
}

export async function docxToMarkdown(bytes: Uint8Array): Promise<string> {
  return htmlToText(await docxToHtml(bytes), { markdown: true }).text;
}
