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
  const decode = (encoding: string, fatal = false) =>
    new TextDecoder(encoding, { fatal }).decode(bytes, { stream: isCut });
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode("utf-16le");
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return decode("utf-16be");
  try {
    return decode("utf-8", true);
  } catch {
    const text = decode("utf-8");
    if (isHardlyDamaged(text)) return text;
    const declared = DECLARATION.exec(text.slice(0, 4096))?.[1];
    try {
      if (declared && !/^utf/i.test(declared)) return decode(declared);
    } catch {
      // Nobody knows an encoding of that name.
    }
    return decode(guessEncoding(bytes));
  }
}

/** The place in a page's head, or in the first line of an XML file, that names its encoding. */
const DECLARATION = /<(?:meta\s[^>]*charset|\?xml\s[^>]*encoding)\s*=\s*["']?([\w-]+)/i;

/** One damaged place must not turn all of a text into signs that nobody wrote. */
function isHardlyDamaged(text: string): boolean {
  let [foreign, damaged] = [0, 0];
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    if (unit > 0x7f) foreign++;
    if (unit === 0xfffd) damaged++;
  }
  return damaged * 4 < foreign;
}
