import bidiFactory, { type Bidi } from "bidi-js";
import type { TextItem } from "pdfjs-dist/types/src/display/api.d.ts";

// Its types describe another kind of module than Node loads.
const bidi = (bidiFactory as unknown as () => Bidi)();

const LETTERS = /\p{L}/gu;
const RIGHT_TO_LEFT = /[[\p{Script=Hebrew}\p{Script=Arabic}]&&\p{L}]/gv;
/** Letters in the forms that they have beside others. */
const PRINTED_FORMS = /[\uFB1D-\uFDFF\uFE70-\uFEFC]/g;

/** Whether a piece holds only signs for vowels, which are printed above or below a letter. */
export const isAboveLetter = ({ str }: TextItem) => /^\p{M}+$/u.test(str);

type Edges = { left: number; right: number };
export type PageShape = Edges & { isMostlyLatin: boolean };

const textOf = (items: readonly TextItem[]) => items.map(({ str }) => str).join("");
const countOf = (letters: RegExp, text: string) => text.match(letters)?.length ?? 0;
const isMostlyLatin = (text: string) => countOf(LETTERS, text) > 2 * countOf(RIGHT_TO_LEFT, text);

export const shapeOf = (items: readonly TextItem[]): PageShape => ({
  ...edgesOf(items),
  isMostlyLatin: isMostlyLatin(textOf(items)),
});

/** How far to both sides the text of a line or page reaches. */
function edgesOf(items: readonly TextItem[]): Edges {
  const edges = { left: Infinity, right: -Infinity };
  for (const { str, width, transform } of items) {
    if (!str.trim()) continue;
    edges.left = Math.min(edges.left, transform[4]);
    edges.right = Math.max(edges.right, transform[4] + width);
  }
  return edges;
}

/**
 * The pieces of one line as they are read. Browsers write Arabic and Hebrew from the left, and every program
 * leaves out some blanks there.
 */
export function lineText(items: readonly TextItem[], page: PageShape): string {
  const text = textOf(items);
  if (countOf(RIGHT_TO_LEFT, text) === 0) return text;
  const line = edgesOf(items);
  const [indent, rest] = [line.left - page.left, page.right - line.right];
  const isAtRight = indent - rest > Math.max(...items.map(({ height }) => height));
  // On a Hebrew page an address can be longer than the words before it, but such a line stands at the right.
  const isFromLeft = isMostlyLatin(text) && (page.isMostlyLatin || !isAtRight);
  const seen = asSeen(items);
  // The rules that put characters into their places lead back, too.
  const levels = bidi.getEmbeddingLevels(seen, isFromLeft ? "ltr" : "rtl");
  return bidi
    .getReorderedString(seen, levels)
    .replace(PRINTED_FORMS, (letter) => letter.normalize("NFKC"));
}

/** The characters from left to right. */
function asSeen(items: readonly TextItem[]): string {
  let x = 0;
  const placed = items
    .filter(({ str }) => str.trim())
    .toReversed()
    .map((item) => {
      // A vowel's sign comes before its letter.
      if (!isAboveLetter(item)) x = item.transform[4];
      return { ...item, x };
    })
    .toReversed();
  let line = "";
  let end = Infinity;
  for (const { str, dir, x, width, height } of placed.toSorted((a, b) => a.x - b.x)) {
    if (x - end > height / 8) line += " ";
    const levels = bidi.getEmbeddingLevels(str, dir === "rtl" ? "rtl" : "ltr");
    line += bidi
      .getReorderedIndices(str, levels)
      .map((index) => str[index])
      .join("");
    end = x + width;
  }
  return line;
}
