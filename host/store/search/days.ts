const DAY = /^(\d{1,2})月(\d{1,2})[日号]?$/;

/** How texts write a day of the year: 3月8日 also stands there as 2026/3/8 and 2026-03-08. Null for any other phrase. */
export function wordingsOfDay(phrase: string): RegExp | null {
  const [month, day] = DAY.exec(phrase)?.slice(1).map(Number) ?? [];
  if (!month || !day) return null;
  return new RegExp(`(?<!\\d)(?:0?${month}[月/]|\\d{4}-0?${month}-)0?${day}(?!\\d)`);
}
