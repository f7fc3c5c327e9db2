/** Whether two bytes are a common character in an encoding. In a tie, the first encoding wins. */
const USUAL: Record<string, (first: number, second: number) => boolean> = {
  gb18030: (first, second) =>
    second > 0xa0 && (isIn(first, 0xb0, 0xd7) || isIn(first, 0xa1, 0xa3) || first === 0xa9),
  big5: (first, second) => isIn(first, 0xa1, 0xc6) && (isIn(second, 0x40, 0x7e) || second > 0xa0),
  shift_jis: (first, second) =>
    isIn(first, 0x81, 0x83) ? second > 0x3f : isIn(first, 0x88, 0x9f) && second > 0x7f,
  "windows-1251": (first, second) => first > 0xbf && second > 0xdf,
};

/** The number of characters that is enough to tell the encoding. */
const ENOUGH = 10_000;

const isIn = (byte: number, from: number, to: number) => byte >= from && byte <= to;

/** Guesses a text's legacy encoding: the one in which most of its characters are common ones. */
export function guessEncoding(bytes: Uint8Array): string {
  if (isWestern(bytes)) return "windows-1252";
  let best = { encoding: "gb18030", count: 0 };
  for (const [encoding, isUsual] of Object.entries(USUAL)) {
    let [count, seen] = [0, 0];
    for (let at = 0; at < bytes.length && seen < ENOUGH; at++) {
      const first = bytes[at]!;
      if (first < 0x80) continue;
      seen++;
      if (isUsual(first, bytes[++at] ?? 0)) count++;
    }
    if (count > best.count) best = { encoding, count };
  }
  return best.encoding;
}

/** An accented letter or a curly quote stands alone among ASCII; other scripts have high bytes in a row. */
function isWestern(bytes: Uint8Array): boolean {
  const isHigh = (at: number) => (bytes[at] ?? 0) >= 0x80;
  let balance = 0;
  for (let at = 0; at < bytes.length && Math.abs(balance) < ENOUGH; at++) {
    if (isHigh(at)) balance += isHigh(at - 1) || isHigh(at + 1) ? -1 : 1;
  }
  return balance > 0;
}
