/** A memory's name with the lines of its descriptions that say more than that. */
export function headed(name: string, descriptions: readonly string[]): string {
  const told = descriptions.map((description) => {
    const lines = description.split("\n").filter((line) => line && line !== name);
    return lines.join("\n");
  });
  return [name, ...told.filter(Boolean)].join(":");
}
