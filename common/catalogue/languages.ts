import type { Locale } from "#language";

/** The languages of the interface: Simplified Chinese, Traditional Chinese, English. */
export const DESKTOP_LOCALES = ["zh", "zh-Hant", "en"] as const;
export type DesktopLocale = (typeof DESKTOP_LOCALES)[number];

export function isDesktopLocale(value: unknown): value is DesktopLocale {
  return (DESKTOP_LOCALES as readonly unknown[]).includes(value);
}

/** The language of texts that the host makes: they exist in one form of Chinese only. */
export function serviceLocale(locale: DesktopLocale): Locale {
  return locale === "en" ? "en" : "zh";
}
