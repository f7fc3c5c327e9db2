/** Whether a UTF-16 unit is white space, as `\s` has it. */
export function isSpace(unit: number): boolean {
  if (unit < 128) return unit === 32 || (unit >= 9 && unit <= 13);
  return (
    unit === 0xa0 || unit === 0x3000 || (unit > 0x167f && /\s/.test(String.fromCharCode(unit)))
  );
}

/** The offset of the line end at or after `from`, or the text's length. */
export function lineEnd(text: string, from: number): number {
  const end = text.indexOf("\n", from);
  return end < 0 ? text.length : end;
}

/** The offset of the first character from `from` on that is no white space, at most `end`. */
export function skipSpace(text: string, from: number, end: number): number {
  while (from < end && isSpace(text.charCodeAt(from))) from++;
  return from;
}
