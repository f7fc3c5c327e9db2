import { mapProse } from "./prose.ts";
import { spareParser } from "./spare-parser.ts";
import { EV_HREF } from "./turn-citations.ts";

/** Which web page a link or a cite marker means: by its address, or by "ref:" and its id. */
export type WebLinks = ReadonlyMap<string, string>;

const noLinks: WebLinks = new Map();

// What matters in running text, in the order in which it is tried: an escaped character, a mark,
// a cite marker, an image, a link to a page.
const INLINE = new RegExp(
  [
    String.raw`\\[^]`,
    String.raw`\[\[ev:(?<evidence>[\w-]+)\]\]`,
    String.raw`\uE200cite(?<refs>(?:\uE202[\w-]+)+)\uE201`,
    String.raw`!\[(?!\[ev:)`,
    String.raw`\[[^\]\n]{1,1000}\]\(<?(?<address>https?:\/\/(?:[^\s<>()]|\([^\s<>()]*\))+)>?(?:\s+"[^"\n]*")?\)`,
  ].join("|"),
  "g",
);

/**
 * Replaces every citation of a Markdown text and leaves code as it is. A link to a page that a web
 * tool returned stays, with its citation behind it.
 */
export function transformCitationMarks(
  text: string,
  replace: (citationId: string) => string,
  webLinks: WebLinks = noLinks,
): string {
  const mayCite = (part: string) =>
    part.includes("[[ev:") || part.includes("\uE200") || (webLinks.size > 0 && part.includes("]("));
  return mapProse(text, mayCite, (prose) =>
    prose.replace(INLINE, (match, ...rest) => {
      const groups = rest.at(-1) as Record<string, string>;
      const ids = citationsIn(groups, webLinks);
      return (groups["address"] || !ids.length ? match : "") + ids.map(replace).join("");
    }),
  );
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
  for (const text of texts) transformCitationMarks(spareParser(text), count, webLinks);
  return numbers;
}

const linkOf = (id: string) => `<${EV_HREF}${encodeURIComponent(id)}>`;

/** Makes links of the marks inside a turn; elsewhere nothing can explain them, and they go. */
export function linkEvidenceMarks(text: string, inTurn: boolean, webLinks?: WebLinks): string {
  return transformCitationMarks(text, inTurn ? linkOf : () => "", webLinks);
}
