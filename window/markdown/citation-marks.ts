/** Which web page a link or a cite marker means: by its address, or by "ref:" and its id. */
export type WebLinks = ReadonlyMap<string, string>;

const noLinks: WebLinks = new Map();

// What matters in running text, in the order in which it is tried: an escaped character, a run of
// backticks, a mark, a cite marker, an image, a link to a page.
const INLINE = new RegExp(
  [
    String.raw`\\[^]`,
    "(?<ticks>`+)",
    String.raw`\[\[ev:(?<evidence>[\w-]+)\]\]`,
    String.raw`\uE200cite(?<refs>(?:\uE202[\w-]+)+)\uE201`,
    String.raw`!\[(?!\[ev:)`,
    String.raw`\[[^\]\n]{1,1000}\]\(<?(?<address>https?:\/\/(?:[^\s<>()]|\([^\s<>()]*\))+)>?(?:\s+"[^"\n]*")?\)`,
  ].join("|"),
  "g",
);

const FENCE = /^(\s*)(`{3,}|~{3,})(.*)$/;
const INDENTED = /^(?: {4}|\t)\s*\S/;
const LIST_ITEM = /^\s*(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
/** A code span ends with its paragraph: these lines begin another one. */
const BEGINS_BLOCK = /^\s*(?:[-*+>|]|#{1,6}\s|\d{1,9}[.)]\s)/;

/**
 * Replaces every citation of a Markdown text and leaves code as it is. A link to a page that a web
 * tool returned stays, with its citation behind it.
 */
export function transformCitationMarks(
  text: string,
  replace: (citationId: string) => string,
  webLinks: WebLinks = noLinks,
): string {
  // Most texts cite nothing, and are looked at many times while they grow.
  if (!text.includes("[[ev:") && !text.includes("\uE200") && !webLinks.size) return text;
  return blocksOf(text)
    .map(({ isCode, text }) => (isCode ? text : inParagraph(text, replace, webLinks)))
    .join("");
}

function inParagraph(text: string, replace: (id: string) => string, webLinks: WebLinks): string {
  let result = "";
  let done = 0;
  const pattern = new RegExp(INLINE);
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const { ticks, address } = match.groups!;
    if (ticks) pattern.lastIndex = endOfCodeSpan(text, pattern.lastIndex, ticks);
    const ids = citationsIn(match.groups!, webLinks);
    if (!ids.length) continue;
    result += text.slice(done, address ? pattern.lastIndex : match.index);
    result += ids.map(replace).join("");
    done = pattern.lastIndex;
  }
  return result + text.slice(done);
}

function citationsIn({ evidence, refs, address }: Record<string, string>, webLinks: WebLinks) {
  if (evidence) return [evidence];
  if (refs) {
    const ids = refs.slice(1).split("\uE202");
    return ids.map((ref) => webLinks.get(`ref:${ref}`) ?? `web-ref:${ref}`);
  }
  const page = address && webLinks.get(URL.parse(address)?.href ?? "");
  return page ? [page] : [];
}

/** Behind the run of backticks that closes the span; a run without a partner is plain text. */
function endOfCodeSpan(text: string, from: number, ticks: string): number {
  for (const { 0: run, index } of text.slice(from).matchAll(/`+/g)) {
    if (run.length === ticks.length) return from + index + run.length;
  }
  return from;
}

interface Block {
  isCode: boolean;
  text: string;
}

/** Cuts a text into code blocks and paragraphs; joined they are the text. */
function blocksOf(text: string): Block[] {
  const blocks: Block[] = [];
  let fence = "";
  let isInList = false;
  let last: "blank" | "code" | "text" = "blank";

  /** Four spaces make code only after a blank line outside a list, or after more such code. */
  function isCodeLine(line: string): boolean {
    const [, indent = "", run = "", rest = ""] = FENCE.exec(line.trimEnd()) ?? [];
    if (fence) {
      if (run.startsWith(fence) && !rest) fence = "";
      return true;
    }
    if (run && (indent.length < 4 || isInList) && !(run[0] === "`" && rest.includes("`"))) {
      fence = run;
      last = "text";
      return true;
    }
    const isCode = INDENTED.test(line) && last !== "text" && !isInList;
    if (isCode) last = "code";
    return isCode;
  }

  for (const line of text.split(/(?<=\n)/)) {
    const isCode = isCodeLine(line);
    const isBlank = !line.trim();
    if (!isCode) {
      if (LIST_ITEM.test(line)) isInList = true;
      else if (last === "blank" && /^\S/.test(line)) isInList = false;
      if (!isBlank) last = "text";
      else if (last === "text") last = "blank";
    }
    const previous = blocks.at(-1);
    const goesOn = previous?.isCode === isCode && !isBlank && !BEGINS_BLOCK.test(line);
    if (goesOn) previous.text += line;
    else blocks.push({ isCode, text: line });
  }
  return blocks;
}

/** The citations of a turn's texts, numbered from 1 as they first appear. */
export function citationNumbers(
  texts: readonly string[],
  webLinks?: WebLinks,
): Map<string, number> {
  const numbers = new Map<string, number>();
  const count = (id: string) => {
    if (!numbers.has(id)) numbers.set(id, numbers.size + 1);
    return "";
  };
  for (const text of texts) transformCitationMarks(text, count, webLinks);
  return numbers;
}

/** Marks travel through the Markdown parser as links to here. */
export const EV_HREF = "#ev:";

const linkOf = (id: string) => `[ev](${EV_HREF}${encodeURIComponent(id)})`;

/** Makes links of the marks inside a turn; elsewhere nothing can explain them, and they go. */
export function linkEvidenceMarks(text: string, inTurn: boolean, webLinks?: WebLinks): string {
  return transformCitationMarks(text, inTurn ? linkOf : () => "", webLinks);
}
