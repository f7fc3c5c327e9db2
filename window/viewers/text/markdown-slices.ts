import { sliceText } from "#text";

/** A part of a Markdown text that can be drawn by itself. */
export interface Slice {
  text: string;
  /** Where it ends in the whole text. */
  end: number;
}

/** From so many characters on, a slice ends at the next blank line outside code. */
const SLICE_CHARS = 5000;
/** From so many on it ends at any line, since drawing it would hold the window. */
const LONGEST_SLICE = 12_000;

const FENCE = /^ {0,3}(`{3,}|~{3,})/;
const TABLE_RULE = /^(?=.*\|)(?=.*-)[\s|:-]+$/;

/** Many notes begin with properties between two rules, which would be drawn as a rule and a heading. */
const PROPERTIES = /^---[ \t]*\r?\n((?:(?!---)[^\n]+\n)+)---[ \t]*(?:\r?\n|$)/;

/**
 * The slices of a text, until they cover `limit` characters. A code block or a table that has to be cut
 * begins again in the next slice, with its fence or its header.
 */
export function markdownSlices(text: string, limit = Infinity): Slice[] {
  const [all = "", properties] = PROPERTIES.exec(text.slice(0, LONGEST_SLICE)) ?? [];
  const slices: Slice[] = properties
    ? [{ text: `\`\`\`yaml\n${properties}\`\`\``, end: all.length }]
    : [];
  let [start, head] = [all.length, ""];
  /** The lines that began the code block or the table in which the reading stands. */
  let opening = "";
  let fence: string | undefined;
  let previous = "";
  for (let at = start; at < text.length && start < limit;) {
    const line = lineAt(text, at);
    at += line.length;
    const isBlank = line.trim() === "";
    const [, mark] = FENCE.exec(line) ?? [];
    if (fence) {
      if (mark?.startsWith(fence) && line.trim() === mark) [fence, opening] = [undefined, ""];
    } else if (mark) [fence, opening] = [mark, line];
    else if (isBlank) opening = "";
    else if (TABLE_RULE.test(line)) opening = previous + line;
    previous = line;

    // An indented line after a blank one belongs to the list item above.
    const isBreak = isBlank && !fence && !/[ \t]/.test(text.charAt(at));
    if (at === text.length || at - start >= (isBreak ? SLICE_CHARS : LONGEST_SLICE)) {
      slices.push({ text: head + text.slice(start, at), end: at });
      [start, head] = [at, opening];
    }
  }
  return slices;
}

/** The line that begins here, with its line break; of an endless line only a slice's length. */
function lineAt(text: string, at: number): string {
  const ahead = text.slice(at, at + LONGEST_SLICE + 1);
  const lineBreak = ahead.indexOf("\n");
  return lineBreak < 0 ? sliceText(ahead, 0, LONGEST_SLICE) : ahead.slice(0, lineBreak + 1);
}
