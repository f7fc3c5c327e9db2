/** The text in lower case, with every character at its old place: the Turkish İ would become two. */
export function lowerCase(text: string): string {
  return text.replaceAll("İ", "i").toLowerCase();
}
