/** The values of a closed list, as the right side of IN. */
export function among(values: readonly string[]): string {
  return `(${values.map((value) => `'${value}'`).join(", ")})`;
}
