const SENTENCE_ENDS = ["。", "!", "?", "！", "？", ". "];

/**
 * Cuts a stretch of text into pieces of at most `limit` units: after the last line end, else after
 * the last sentence end, else wherever the limit falls. No piece ends within a character.
 */
export function* cutBySoftLimit(
  text: string,
  start: number,
  end: number,
  limit: number,
): Generator<{ start: number; end: number }> {
  while (start < end) {
    const next = start + limit < end ? pieceEnd(text, start, limit) : end;
    yield { start, end: next };
    start = next;
  }
}

function pieceEnd(text: string, start: number, limit: number): number {
  const window = text.slice(start, start + limit);
  const lineEnd = window.lastIndexOf("\n");
  if (lineEnd > 0) return start + lineEnd + 1;
  const sentenceEnd = Math.max(...SENTENCE_ENDS.map((mark) => window.lastIndexOf(mark)));
  if (sentenceEnd > limit / 4) return start + sentenceEnd + 1;
  return start + limit - (isPairSplit(text, start + limit) ? 1 : 0);
}

function isPairSplit(text: string, offset: number): boolean {
  return (text.codePointAt(offset - 1) ?? 0) > 0xffff;
}
