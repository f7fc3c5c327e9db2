import { EV_HREF } from "./turn-citations.ts";

interface SyntaxNode {
  type: string;
  value?: string;
  children?: SyntaxNode[];
}

/** What the renderer adds to a growing text whose last bracket is open. */
const COMPLETED_LINK = /\]\(streamdown:[\w-]+\)$/;
const MARK = new RegExp(`<(${EV_HREF}[^<>]+)>`);

/** The parser leaves HTML as one text, so the citations in it are found here. */
function withMarks(html: string) {
  const children = html
    .split(MARK)
    .map((part, index) =>
      index % 2 ? { type: "link", url: part, children: [] } : { type: "text", value: part },
    );
  return { type: "shownHtml", data: { hName: "span" }, children };
}

/** Raw HTML is shown as text, but for the one tag without which a table's cell has no second line. */
export function showHtml(node: SyntaxNode): void {
  if (!node.children) return;
  node.children = node.children.map((child, place, siblings) => {
    if (child.type !== "html") showHtml(child);
    else if (/^<br *\/?>$/i.test(child.value!)) {
      const next = siblings[place + 1];
      // The line has ended: where line breaks count, that of the text would leave an empty one.
      if (next?.type === "text") next.value = next.value!.trimStart();
      return { type: "break" };
    } else return withMarks(child.value!.replace(COMPLETED_LINK, ""));
    return child;
  });
}
