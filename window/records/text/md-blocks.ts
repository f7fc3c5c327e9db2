/** One line of a text in simple Markdown. */
export interface MarkdownBlock {
  kind: "h1" | "h2" | "quote" | "li" | "ol" | "p";
  marker: string;
  segs: { text: string; bold: boolean }[];
}

const KINDS = [
  ["h2", /^## /],
  ["h1", /^# /],
  ["quote", /^> /],
  ["li", /^[-*] /],
  ["ol", /^\d+\. /],
  ["p", /^/],
] as const;

export function mdBlocks(source: string): MarkdownBlock[] {
  const lines = source.split("\n").map((line) => line.trim());
  return lines.filter(Boolean).map((line) => {
    const [kind, mark] = KINDS.find(([, pattern]) => pattern.test(line))!;
    const [head] = mark.exec(line)!;
    const marker = kind === "li" ? "·" : kind === "ol" ? head.trim() : "";
    // `split` puts the captured groups, the bold runs, at the odd indexes.
    const segs = line
      .slice(head.length)
      .split(/\*\*([^*]+)\*\*/)
      .map((text, place) => ({ text, bold: place % 2 === 1 }))
      .filter(({ text }) => text);
    return { kind, marker, segs };
  });
}
