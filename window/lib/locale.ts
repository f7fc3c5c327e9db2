import { createInstance } from "i18next";
import { useSyncExternalStore } from "react";
import { initReactI18next } from "react-i18next";
import { loadTexts, serviceLocale, type DesktopLocale, type Texts } from "#catalogue";
import { setLocaleResolver } from "#language";
import { lanes } from "./lanes.ts";
import { queryClient } from "./query-client.ts";

declare module "i18next" {
  interface CustomTypeOptions {
    defaultNS: "common";
    resources: Texts;
  }
}

/**
 * Every text of the interface. Components use `useTranslation`; other code asks `i18n.t` at the
 * moment when it needs a text.
 */
export const i18n = createInstance();
void i18n.use(initReactI18next).init({
  resources: {},
  lng: "zh",
  fallbackLng: "zh",
  defaultNS: "common",
  returnEmptyString: true, // Some fragments are empty in English, and must not show in Chinese.
  interpolation: { escapeValue: false }, // React escapes what it draws.
  initAsync: false,
});
// The texts that host and window share follow the same language.
setLocaleResolver(() => serviceLocale(getLocale()));

export function getLocale(): DesktopLocale {
  return i18n.language as DesktopLocale;
}

export function addTexts(locale: DesktopLocale, texts: Texts): void {
  for (const [name, tree] of Object.entries(texts)) i18n.addResourceBundle(locale, name, tree);
}

/** Applies a language whose texts have been added. */
export function initLocale(locale: DesktopLocale): void {
  document.documentElement.lang = locale === "zh" ? "zh-CN" : locale;
  void i18n.changeLanguage(locale); // The texts are in memory, so the switch happens at once.
}

/** Fetches a language's texts and applies it. */
export async function loadLocale(locale: DesktopLocale): Promise<void> {
  addTexts(locale, await loadTexts(locale));
  initLocale(locale);
}

/** One switch at a time: of two quick choices the last one holds. */
const inTurn = lanes(1);

/** Switches the host first, then the window, then whatever texts the server has given. */
export async function setLocale(locale: DesktopLocale): Promise<void> {
  const isNew = await inTurn(async () => {
    if (locale === getLocale()) return false;
    await loadLocale(await window.kestrilon.setLocale(locale));
    return true;
  });
  if (isNew) await queryClient.invalidateQueries();
}

function onLanguageChange(listener: () => void): () => void {
  i18n.on("languageChanged", listener);
  return () => i18n.off("languageChanged", listener);
}

/** For components that need the language itself; texts come by `useTranslation`. */
export function useLocale(): DesktopLocale {
  return useSyncExternalStore(onLanguageChange, getLocale);
}

/** Tells the server in which language to answer; every request carries it. */
export function localeHeaders(): Record<string, string> {
  return { "accept-language": serviceLocale(getLocale()) };
}

/** The language tag by which dates and numbers are written. */
export function intlLocale(locale: DesktopLocale = getLocale()): string {
  return { zh: "zh-CN", "zh-Hant": "zh-TW", en: "en-US" }[locale];
}
