import { TimePrecision, visibleAtZoom, type ZoomLevel } from "#vocabulary";

/**
 * The Julian day by which a time text is ordered. Times keep the precision that the material gave: a
 * year, month or date counts from its first midnight on the user's own calendar, and so does a time
 * without a zone. Null when the text is no time.
 */
function julianDay(column: string): string {
  // For a text that names its zone, 'utc' changes nothing.
  return `CASE
    WHEN ${column} GLOB '[0-9][0-9][0-9][0-9]' THEN julianday(${column} || '-01-01', 'utc')
    WHEN ${column} GLOB '[0-9][0-9][0-9][0-9]-[0-9][0-9]' THEN julianday(${column} || '-01', 'utc')
    WHEN ${column} GLOB '*[+-][0-9][0-9][0-9][0-9]'
      THEN julianday(substr(${column}, 1, length(${column}) - 2) || ':' || substr(${column}, -2))
    ELSE julianday(${column}, 'utc') END`;
}

export const OCCURRED_KEY = julianDay("occurred_at");
export const VALID_FROM_KEY = julianDay("valid_from");
export const VALID_TO_KEY = julianDay("valid_to");

/** The precisions that a timeline of this zoom shows, as a JSON list. */
export function precisionsAt(zoom: ZoomLevel): string {
  return JSON.stringify(TimePrecision.filter((precision) => visibleAtZoom(precision, zoom)));
}
