/** Node and the browser both have it, but the language's own types don't name it. */
declare const TextDecoder: new (
  encoding: string,
  options: { fatal: boolean },
) => { decode(bytes: Uint8Array, options: { stream: boolean }): string };

/**
 * The text of a file: UTF-16 when its mark says so, else UTF-8 when its bytes are valid as that,
 * else GB18030, in which older Chinese programs write. `isCut`: the bytes are only the file's beginning,
 * so half a character at their end is dropped and doesn't decide the encoding.
 */
export function decodeText(bytes: Uint8Array, { isCut = false } = {}): string {
  const decode = (encoding: string, fatal = false) =>
    new TextDecoder(encoding, { fatal }).decode(bytes, { stream: isCut });
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode("utf-16le");
  try {
    return decode("utf-8", true);
  } catch {
    return decode("gb18030");
  }
}
