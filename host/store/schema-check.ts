/** The values of a closed list, as the right side of IN. */
export function among(values: readonly string[]): string {
  return `(${values.map((value) => `'${value}'`).join(", ")})`;
}

/**
 * Whether a JSON column has a field with words of a record: `quote`, `answerQuote`, `userQuote` or
 * `exampleSpan`. Few texts have one, so their index finds them among all.
 */
export function holdsQuotes(column: string): string {
  return `(instr(${column}, 'uote":') OR instr(${column}, '"exampleSpan":'))`;
}
