/** Every run of white space becomes one blank; none is left at the ends. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}
