import type { PDFDocumentProxy, TextItem } from "pdfjs-dist/types/src/display/api.d.ts";

type Annotation = {
  pageIndex: number;
  annotationFlags: number;
  /** Left, bottom, right and top. */
  rect: [number, number, number, number];
  /** Of a form's text field ("Tx") or list ("Ch"). */
  fieldType?: string;
  fieldValue?: string | string[] | null;
  /** Of a list: what is stored for each choice, and what the page shows. */
  options?: { exportValue: string; displayValue: string }[];
  contentsObj?: { str: string };
};

const FREE_TEXT = 3;
const FORM_FIELD = 20;
/** Not to be seen on the screen. */
const HIDDEN = 0b100010;

/**
 * What was filled into a form or typed onto the pages, by their index: none of it is part of a page's own text.
 * Broken notes don't cost the document.
 */
export async function readTyped(document: PDFDocumentProxy): Promise<Map<number, Annotation[]>> {
  const types = new Set([FREE_TEXT, FORM_FIELD]);
  const found = await document.getAnnotationsByType(types, new Set()).catch(() => null);
  const seen = ((found ?? []) as Annotation[]).filter((one) => !(one.annotationFlags & HIDDEN));
  return Map.groupBy(seen, ({ pageIndex }) => pageIndex);
}

/** What the page shows in a field: of a list that may differ from what is stored. */
function shownIn({ fieldValue, options = [] }: Annotation): string {
  const shown = (value: string | null | undefined) =>
    options.find(({ exportValue }) => exportValue === value)?.displayValue ?? value;
  return [fieldValue].flat().map(shown).join(", ");
}

/** Words beside a field may stand a little lower than it. */
const SLACK = 4;

const NO_ITEM = { dir: "ltr", width: 0, height: 0, fontName: "", hasEOL: true };

/** Puts it behind the words beside it, else below those above it. */
export function addTyped(items: TextItem[], annotations: readonly Annotation[]): void {
  const fromTop = annotations.toSorted((a, b) => b.rect[1] - a.rect[1] || a.rect[0] - b.rect[0]);
  for (const annotation of fromTop) {
    const { rect, fieldType, contentsObj } = annotation;
    const isField = fieldType === "Tx" || fieldType === "Ch";
    const typed = isField ? shownIn(annotation) : !fieldType && contentsObj?.str;
    if (!typed || !typed.trim()) continue;
    const [, bottom, right, top] = rect;
    const above = items.filter(
      ({ str, transform: [, , , , x, y] }) => str.trim() && x < right && y > bottom - SLACK,
    );
    const nearest = above.reduce((low, { transform }) => Math.min(low, transform[5]), Infinity);
    const [label] = above
      .filter(({ transform }) => transform[5] < nearest + SLACK)
      .toSorted((a, b) => b.transform[4] - a.transform[4]);
    if (label) label.str += (label.transform[5] <= top ? " " : "\n") + typed;
    else items.push({ ...NO_ITEM, str: typed, transform: [1, 0, 0, 1, rect[0], bottom] });
  }
}
