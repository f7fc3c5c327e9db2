import { guessEncoding } from "./guess-encoding.ts";

/** Node and the browser both have it, but the language's own types don't name it. */
declare const TextDecoder: new (
  encoding: string,
  options: { fatal: boolean },
) => { decode(bytes: Uint8Array, options: { stream: boolean }): string };

/**
 * The text of a file: UTF-16 when its mark says so, else UTF-8, else the encoding that a web page declares,
 * else what its bytes look like. `isCut`: the bytes are only the file's beginning, so half a character at
 * their end is dropped and doesn't decide the encoding.
 */
export function decodeText(bytes: Uint8Array, { isCut = false } = {}): string {
  const decode = (encoding: string, part = bytes, fatal = false) =>
    new TextDecoder(encoding, { fatal }).decode(part, { stream: isCut });
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode("utf-16le");
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return decode("utf-16be");
  try {
    return decode("utf-8", bytes, true);
  } catch {
    const text = decode("utf-8");
    const { foreign, damaged, sure } = survey(text);
    if (sure * 40 > damaged || damaged * 4 < foreign) return decodeLines(bytes, decode);
    const declared = DECLARATION.exec(text.slice(0, 4096))?.[1];
    try {
      if (declared && !TELLS_NOTHING.test(declared)) return decode(declared);
    } catch {
      // Nobody knows an encoding of that name.
    }
    return decode(guessEncoding(bytes));
  }
}

/** The place in a page's head, or in the first line of an XML file, that names its encoding. */
const DECLARATION = /<(?:meta\s[^>]*charset|\?xml\s[^>]*encoding)\s*=\s*["']?([\w-]+)/i;
/** Declarations that prove nothing: UTF-8, which it isn't after all, and what Western programs declare by default. */
const TELLS_NOTHING = /^(?:utf|iso-8859-1$|latin1$|us-ascii$|windows-1252$)/i;

/**
 * For a text decoded as UTF-8, the number of characters that aren't ASCII, that could not be decoded, and that
 * are surely right: two characters of three bytes in a row hardly ever come about by chance.
 */
function survey(text: string): { foreign: number; damaged: number; sure: number } {
  let [foreign, damaged, sure] = [0, 0, 0];
  let wasLong = false;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    const isLong = unit > 0x7ff && unit < 0xfffd && (unit < 0xd800 || unit > 0xdfff);
    if (unit > 0x7f) foreign++;
    if (unit === 0xfffd) damaged++;
    if (isLong && wasLong) sure++;
    wasLong = isLong;
  }
  return { foreign, damaged, sure };
}

function isUtf8(line: string): boolean {
  const { foreign, damaged, sure } = survey(line);
  return sure > 0 || damaged === 0 || damaged * 2 < foreign;
}

/** Programs of several ages may have written into one file: each line has the encoding of its own. */
function decodeLines(
  bytes: Uint8Array,
  decode: (encoding: string, part: Uint8Array) => string,
): string {
  const lines: (string | Uint8Array)[] = [];
  const older = new Uint8Array(bytes.length);
  let size = 0;
  for (let start = 0; start < bytes.length;) {
    const end = bytes.indexOf(0x0a, start) + 1 || bytes.length;
    const part = bytes.subarray(start, end);
    const text = decode("utf-8", part);
    if (isUtf8(text)) lines.push(text);
    else {
      lines.push(part);
      older.set(part, size);
      size += part.length;
    }
    start = end;
  }
  const encoding = guessEncoding(older.subarray(0, size));
  return lines.map((line) => (typeof line === "string" ? line : decode(encoding, line))).join("");
}
