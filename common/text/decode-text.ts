/** Node and the browser both have it, but the language's own types don't name it. */
declare const TextDecoder: new (
  encoding: string,
  options: { fatal: boolean },
) => { decode(bytes: Uint8Array, options: { stream: boolean }): string };

/**
 * The text of a file: UTF-16 when its mark says so, else UTF-8, else what older programs write:
 * GB18030 in China, Windows-1252 in the West. `isCut`: the bytes are only the file's beginning, so half
 * a character at their end is dropped and doesn't decide the encoding.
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
    return decode(isWestern(bytes) ? "windows-1252" : "gb18030");
  }
}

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

/** An accented letter or a curly quote stands alone among ASCII; Chinese characters are pairs of high bytes. */
function isWestern(bytes: Uint8Array): boolean {
  const isHigh = (at: number) => (bytes[at] ?? 0) >= 0x80;
  let balance = 0;
  for (let at = 0; at < bytes.length; at++) {
    if (isHigh(at)) balance += isHigh(at - 1) || isHigh(at + 1) ? -1 : 1;
  }
  return balance > 0;
}
