/** The words of a text, or its characters where no spaces part them. */
export function wordsOf(text: string): Set<string> {
  const normal = text.normalize("NFKC").toLowerCase();
  return new Set(normal.match(/\p{Script=Han}|[^\P{L}\p{Script=Han}]+|\d+/gu));
}

/** Of all words in two texts, the share that both have. */
export function commonWords(one: ReadonlySet<string>, other: ReadonlySet<string>): number {
  const common = one.intersection(other).size;
  return common / Math.max(1, one.size + other.size - common);
}
