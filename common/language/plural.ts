/** A count with the English form that fits it: "1 record", "3 records". */
export function plural(n: number, one: string, many: string): string {
  return `${n} ${n === 1 ? one : many}`;
}
