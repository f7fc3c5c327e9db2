/**
 * Without what JSON and SQLite's texts can't carry, NUL characters and lone surrogates, and without soft hyphens,
 * which would hide their words from every search.
 */
export function sanitizeForJson(text: string): string {
  return text.isWellFormed() && !/[\0\xAD]/.test(text)
    ? text
    : text.replace(/[\p{Surrogate}\0]|\xAD(?:\n(?=\p{Ll}))?/gu, "");
}
