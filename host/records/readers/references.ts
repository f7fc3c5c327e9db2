import { characterEntities } from "character-entities";

type Names = Record<string, string | undefined>;

/** XML's predefined entities. */
const XML_NAMES: Names = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
};

/** Spaces of any width are plain ones. */
const HTML_NAMES: Names = { ...characterEntities, nbsp: " ", ensp: " ", emsp: " " };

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
