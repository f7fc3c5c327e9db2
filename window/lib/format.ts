import { getLocale, i18n, intlLocale } from "./locale.ts";

const DAY_MS = 86_400_000;
/** A year, a month or a day. */
const CALENDAR_DATE = /^\d{4}(-\d{2}){0,2}$/;

function dateOf(iso: string | null | undefined): Date | null {
  const date = new Date(iso ?? "");
  return Number.isNaN(date.getTime()) ? null : date;
}

const padded = (number: number) => String(number).padStart(2, "0");
const clock = (date: Date) => `${padded(date.getHours())}:${padded(date.getMinutes())}`;
const midnight = (date: Date) =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();

/** "Today 09:05", "Yesterday", else the day; empty when the time is missing or unreadable. */
export function formatRelativeDay(iso: string | null | undefined, now = new Date()): string {
  const date = dateOf(iso);
  if (!date) return "";
  // Rounded, since the days on which the clocks change have 23 or 25 hours.
  const daysAgo = Math.round((midnight(now) - midnight(date)) / DAY_MS);
  if (daysAgo === 0) return i18n.t("ui:format.today", { time: clock(date) });
  if (daysAgo === 1) return i18n.t("ui:format.yesterday");
  const month =
    getLocale() === "en"
      ? date.toLocaleString(intlLocale(), { month: "short" })
      : date.getMonth() + 1;
  const day = date.getDate();
  const year = date.getFullYear();
  return year === now.getFullYear()
    ? i18n.t("ui:format.monthDay", { month, day })
    : i18n.t("ui:format.yearMonthDay", { year, month, day });
}

/** "2026-07-15 14:02". */
export function formatDateTime(iso: string | null | undefined): string {
  const date = dateOf(iso);
  return date ? `${formatDate(iso)} ${clock(date)}` : "";
}

/** "14:02". */
export function formatClock(iso: string | null | undefined): string {
  const date = dateOf(iso);
  return date ? clock(date) : "";
}

/** "2026-07-15". A calendar date stands as it was told: no time zone moves it, and no day is made up. */
export function formatDate(iso: string | null | undefined): string {
  if (iso && CALENDAR_DATE.test(iso)) return iso;
  const date = dateOf(iso);
  if (!date) return "";
  return `${date.getFullYear()}-${padded(date.getMonth() + 1)}-${padded(date.getDate())}`;
}

/** "7/20". */
export function formatShortDate(iso: string | null | undefined): string {
  const date = dateOf(iso);
  return date ? `${date.getMonth() + 1}/${date.getDate()}` : "";
}

export function formatBytes(bytes: number | null | undefined): string {
  if (!bytes || bytes < 0) return "";
  if (bytes < 1024) return `${bytes} B`;
  const kilo = bytes / 1024;
  if (kilo < 1024) return `${Math.round(kilo)} KB`;
  const mega = kilo / 1024;
  return mega < 1024 ? `${mega.toFixed(1)} MB` : `${(mega / 1024).toFixed(2)} GB`;
}

/** A length in whole minutes, as for recordings. */
export function formatDuration(seconds: number | null | undefined): string {
  if (!seconds || seconds < 0) return "";
  const total = Math.round(seconds / 60);
  const hours = Math.floor(total / 60);
  const minutes = total % 60;
  if (!hours) return i18n.t("ui:format.minutes", { count: minutes });
  return minutes
    ? i18n.t("ui:format.hoursMinutes", { hours, minutes })
    : i18n.t("ui:format.hours", { count: hours });
}

/** A length to the second, as for work that was done. */
export function formatPreciseDuration(ms: number | null | undefined): string {
  if (!ms || ms < 0) return "";
  const total = Math.max(1, Math.round(ms / 1000));
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor((total % 3600) / 60);
  const seconds = total % 60;
  if (!hours && !minutes) return i18n.t("ui:format.seconds", { count: seconds });
  if (!hours && !seconds) return i18n.t("ui:format.minutes", { count: minutes });
  return [
    hours && i18n.t("ui:format.partHours", { count: hours }),
    minutes && i18n.t("ui:format.partMinutes", { count: minutes }),
    seconds && i18n.t("ui:format.partSeconds", { count: seconds }),
  ]
    .filter(Boolean)
    .join(" ");
}

/** A text's length; the host counts characters in every language. */
export function formatWordCount(count: number | null | undefined): string {
  if (!count || count < 0) return "";
  if (count < 1000) return i18n.t("ui:format.words", { count });
  return i18n.t("ui:format.kiloWords", { kilo: (count / 1000).toFixed(1).replace(/\.0$/, "") });
}

const toOneDecimal = (value: number) => Math.round(value * 10) / 10;
const scaled = (value: number) => (value < 100 ? toOneDecimal(value) : Math.round(value));

/** A count of tokens in short: "950", "12.3K", "200K", "1.2M". */
export function formatTokens(count: number): string {
  if (count < 1000) return String(Math.round(count));
  return count < 1_000_000 ? `${scaled(count / 1000)}K` : `${scaled(count / 1_000_000)}M`;
}
