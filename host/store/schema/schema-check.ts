/** The values of a closed list, as the right side of IN. */
export function among(values: readonly string[]): string {
  return `(${values.map((value) => `'${value}'`).join(", ")})`;
}

/**
 * Whether a column holds a value of a closed list, for a check. With IN, SQLite would build a table of the
 * list for each row, which takes longer than to write it.
 */
export function isOneOf(column: string, values: readonly string[]): string {
  return values.map((value) => `${column} = '${value}'`).join(" OR ");
}

/**
 * Whether a JSON column has a field with words of a record: `quote`, `answerQuote`, `userQuote` or
 * `exampleSpan`. Few texts have one, so their index finds them among all.
 */
export function holdsQuotes(column: string): string {
  return `(instr(${column}, 'uote":') OR instr(${column}, '"exampleSpan":'))`;
}
