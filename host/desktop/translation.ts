import { createInstance } from "i18next";
import {
  isDesktopLocale,
  loadAllTexts,
  serviceLocale,
  type DesktopLocale,
  type HostTextKey,
} from "#catalogue";
import type { Locale } from "#language";
import { preferredLanguages } from "#platform";
import { readDesktopState, setLocalePref } from "./desktop-state.ts";

let current: DesktopLocale = "zh";
const texts = createInstance();
void texts.init({
  resources: await loadAllTexts(),
  lng: current,
  fallbackLng: "zh",
  ns: ["main"],
  defaultNS: "main",
  returnEmptyString: true,
  interpolation: { escapeValue: false },
  initAsync: false,
});

/** A text of the host in the language of the moment: look it up when it is needed. */
export function t(key: HostTextKey, values: Record<string, unknown> = {}): string {
  return texts.t(`main:${key}`, values);
}

/** The first of the user's languages that the interface has; English when it has none of them. */
export function systemLocale(tags: string[]): DesktopLocale {
  for (const tag of tags) {
    if (/^zh-(hant|tw|hk|mo)(-|$)/i.test(tag)) return "zh-Hant";
    const language = tag.trim().split(/[;_-]/, 1)[0]?.toLowerCase();
    if (language === "zh" || language === "en") return language;
  }
  return "en";
}

function use(locale: DesktopLocale): DesktopLocale {
  current = locale;
  void texts.changeLanguage(locale); // Every text is in memory, so the switch happens at once.
  return locale;
}

/** Takes the language that the user has chosen, else the system's; a developer may name another. */
export function initLocale(userData: string, override?: string): void {
  const chosen = isDesktopLocale(override) ? override : readDesktopState(userData).locale;
  use(chosen ?? systemLocale(preferredLanguages()));
}

/** Stores the user's choice, then speaks it. */
export function setLocale(userData: string, locale: DesktopLocale): DesktopLocale {
  setLocalePref(userData, locale);
  return use(locale);
}

export function getDesktopLocale(): DesktopLocale {
  return current;
}

/** The language in which the services write. */
export function getLocale(): Locale {
  return serviceLocale(current);
}
