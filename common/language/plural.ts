/** The English form that fits a count, without the count: `${n} ${plural(n, "record", "records")}`. */
export function plural(n: number, one: string, many: string): string {
  return n === 1 ? one : many;
}
