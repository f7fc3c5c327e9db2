/**
 * The form in which names, terms and quotes are compared: two texts are the same when their normal
 * forms are equal. Width, letter case, white space, backticks and asterisks don't count; all other
 * punctuation does. Stored beside names, so a change here needs a migration of the library.
 */
export function normalizeForMatch(text: string): string {
  return text
    .normalize("NFKC")
    .replace(/[\s`*]+/g, "")
    .toLowerCase();
}
