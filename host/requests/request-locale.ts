import { AsyncLocalStorage } from "node:async_hooks";
import { setRequestLocaleSource, type Locale } from "#language";

const running = new AsyncLocalStorage<Locale>();
setRequestLocaleSource(() => running.getStore());

/**
 * Runs `work` in a language, which everything begun by it keeps, also after waits. With null the
 * language in force stays.
 */
export function withLocale<T>(locale: Locale | null, work: () => T): T {
  return locale ? running.run(locale, work) : work();
}

/** Runs `work` in the interface's language: for what a request begins and does not wait for. */
export function outsideRequest<T>(work: () => T): T {
  return running.exit(work);
}

/** The first known language of an Accept-Language header; its quality values don't count. */
export function localeFromHeader(header: string | null | undefined): Locale | null {
  for (const entry of (header ?? "").split(",")) {
    const language = entry.trim().split(/[;_-]/, 1)[0]?.trim().toLowerCase();
    if (language === "zh" || language === "en") return language;
  }
  return null;
}
