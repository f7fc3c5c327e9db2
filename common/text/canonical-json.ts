/** JSON in which equal values have equal texts: the members of every object are sorted by name. */
export function canonicalJson(value: unknown): string {
  const text = JSON.stringify(value) as string | undefined;
  // An absent value gets a text that no JSON value has.
  return text === undefined ? "undefined" : write(JSON.parse(text));
}

// Written by hand because objects list number-like names first, whatever order they were given.
function write(value: unknown): string {
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  if (Array.isArray(value)) return `[${value.map(write).join(",")}]`;
  const members = Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1));
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}:${write(member)}`).join(",")}}`;
}
