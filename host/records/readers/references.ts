type Names = Record<string, string | undefined>;

/** XML's predefined entities. */
const XML_NAMES: Names = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
};

/** The characters from U+00A1 to U+00FF, in their order. */
const LATIN_NAMES =
  "iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 " +
  "acute micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc " +
  "Atilde Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve " +
  "Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig agrave aacute " +
  "acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde " +
  "ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml";

/** The letters from U+03B1 on. Each has its capital 32 places before it. */
const GREEK_NAMES =
  "alpha beta gamma delta epsilon zeta eta theta iota kappa lambda mu nu xi omicron pi rho sigmaf sigma tau " +
  "upsilon phi chi psi omega";

/** A name, and behind it its character. */
const OTHER_NAMES =
  "ScaronŠ scaronš YumlŸ fnofƒ circˆ tilde˜ lsaquo‹ rsaquo› dagger† Dagger‡ permil‰ prime′ Prime″ minus− ne≠ " +
  "le≤ ge≥ asymp≈ equiv≡ infin∞ sum∑ prod∏ radic√ int∫ part∂ uarr↑ darr↓ harr↔ rArr⇒ hArr⇔ isin∈ cap∩ cup∪";

const inOrder = (names: string, first: number) =>
  names.split(" ").map((name, index) => [name, String.fromCharCode(first + index)]);

const HTML_NAMES: Names = {
  ...XML_NAMES,
  ...Object.fromEntries([
    ...inOrder(LATIN_NAMES, 0xa1),
    ...inOrder(GREEK_NAMES, 0x3b1),
    ...inOrder(
      GREEK_NAMES.replace(/\b./g, (first) => first.toUpperCase()),
      0x391,
    ),
    ...OTHER_NAMES.split(" ").map((pair) => [pair.slice(0, -1), pair.slice(-1)]),
  ]),
  nbsp: " ",
  ensp: " ",
  emsp: " ",
  hellip: "…",
  mdash: "—",
  ndash: "–",
  lsquo: "‘",
  rsquo: "’",
  sbquo: "‚",
  ldquo: "“",
  rdquo: "”",
  bdquo: "„",
  bull: "•",
  euro: "€",
  trade: "™",
  larr: "←",
  rarr: "→",
  OElig: "Œ",
  oelig: "œ",
};

/** A workbook also has characters as "_x000D_", where XML can't hold them. */
export const decodeXml = (text: string) =>
  decode(text, XML_NAMES).replace(/_x([\da-f]{4})_/gi, (_, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
export const decodeHtml = (text: string) => decode(text, HTML_NAMES);

/** Old pages write quotes and dashes as numeric references with their codes in Windows-1252. */
const windows1252 = new TextDecoder("windows-1252");

/** Character references become their characters; what names no character stays as written. */
function decode(text: string, names: Names): string {
  if (!text.includes("&")) return text;
  return text.replace(
    /&(?:#x([0-9a-f]+)|#([0-9]+)|([a-z]+[0-9]*));/gi,
    (whole, hex?: string, decimal?: string, name?: string) => {
      if (name !== undefined) return named(name, names) ?? whole;
      const code = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
      if (code >= 0x80 && code < 0xa0) return windows1252.decode(Uint8Array.of(code));
      return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole;
    },
  );
}

/** É and é have names of their own; most others may also stand in capitals. */
function named(name: string, names: Names): string | undefined {
  const key = Object.hasOwn(names, name) ? name : name.toLowerCase();
  return Object.hasOwn(names, key) ? names[key] : undefined;
}
