/** The named references that XML knows. */
const XML_NAMES: Record<string, string | undefined> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
};

const HTML_NAMES: Record<string, string | undefined> = {
  ...XML_NAMES,
  nbsp: " ",
  ensp: " ",
  emsp: " ",
  hellip: "…",
  mdash: "—",
  ndash: "–",
  lsquo: "‘",
  rsquo: "’",
  ldquo: "“",
  rdquo: "”",
  copy: "©",
};

export const decodeXml = (text: string) => decode(text, XML_NAMES);
export const decodeHtml = (text: string) => decode(text, HTML_NAMES);

/** Character references become their characters; what names no character stays as written. */
function decode(text: string, names: typeof XML_NAMES): string {
  if (!text.includes("&")) return text;
  return text.replace(
    /&(?:#x([0-9a-f]+)|#([0-9]+)|([a-z]+));/gi,
    (whole, hex?: string, decimal?: string, name?: string) => {
      if (name !== undefined) {
        const key = name.toLowerCase();
        return (Object.hasOwn(names, key) && names[key]) || whole;
      }
      const code = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
      return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole;
    },
  );
}
