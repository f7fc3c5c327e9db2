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

/**
 * An accented letter or a curly quote stands alone among ASCII; other scripts have high bytes in a row. Few do
 * so inside a Western word, as in "OPÇÃO", and at its end they are small letters, as in "päivää".
 */
function isWestern(bytes: Uint8Array): boolean {
  let balance = 0;
  for (let at = 0; at < bytes.length && Math.abs(balance) < ENOUGH; at++) {
    if (!isHigh(bytes[at])) continue;
    const start = at;
    while (isHigh(bytes[at + 1])) at++;
    const run = bytes.subarray(start, at + 1);
    const letters = [bytes[start - 1], bytes[at + 1]].filter(isLetter).length;
    const lowest = [Infinity, 0xdf, 0xc0][letters]!;
    const isInWord = run.length < 4 && run.every((byte) => byte >= lowest);
    balance += run.length === 1 || isInWord ? run.length : -run.length;
  }
  return balance > 0 || (balance === 0 && bytes.some(isMark));
}

/** These stand beside accented letters: « and », the blank that French puts within them, and the apostrophe. */
const isMark = (byte: number) => byte === 0xa0 || byte === 0xab || byte === 0xbb || byte === 0x92;

const isHigh = (byte = 0) => byte > 0x7f && !isMark(byte);

const isLetter = (byte = 0) => isIn(byte | 0x20, 0x61, 0x7a);
