/*
 * Loads every desktop language in parallel and keys the results by locale; one failed load rejects
 * the whole.
 */
import { DESKTOP_LOCALES, type DesktopLocale } from "./languages.ts";
import { loadTexts, type Texts } from "./texts.ts";

/** The texts of all languages. */
export async function loadAllTexts(): Promise<Record<DesktopLocale, Texts>> {
  const loaded = DESKTOP_LOCALES.map(async (locale) => [locale, await loadTexts(locale)]);
  return Object.fromEntries(await Promise.all(loaded));
}
