import { parseObject } from "#text";

/** The field that marks each object whose end was lost. */
export const CUT = "[cut]";

const TOKENS = /\s*(?:"[^"\\\n]*(?:\\.[^"\\\n]*)*"|[\w.+-]+|:|([{}[\],]))/gy;

const ENDS: Record<string, string> = { "{": `,"${CUT}":true}`, "[": "]" };

/** Reads a JSON object whose end was cut off, up to its last whole value. */
export function parseCutObject(text: string): Record<string, unknown> | undefined {
  let closing: string[] = [];
  let whole = { end: 0, closing };
  for (const { 0: token, 1: mark, index } of text.matchAll(TOKENS)) {
    if (mark === "{" || mark === "[") closing = [ENDS[mark]!, ...closing];
    else if (mark === ",") whole = { end: index, closing };
    else if (mark) {
      closing = closing.slice(1);
      whole = { end: index + token.length, closing };
    }
  }
  return parseObject(text.slice(0, whole.end) + whole.closing.join("")) ?? undefined;
}
