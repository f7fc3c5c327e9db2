/** A memory's name with the lines that say more about it than that. */
export function headed(name: string, text: string): string {
  const lines = text.split("\n").filter((line) => line && line !== name);
  return lines.length > 0 ? `${name}:${lines.join("\n")}` : name;
}
