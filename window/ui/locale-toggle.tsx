import { DESKTOP_LOCALES, type DesktopLocale } from "#catalogue";
import { setLocale, useLocale } from "#window/lib";
import { ChoiceToggle } from "./choice-toggle.tsx";
import { toastError } from "./toasts.ts";

// Each language in its own words, so that nobody gets lost in another.
const names: Record<DesktopLocale, string> = {
  zh: "简体中文",
  "zh-Hant": "繁體中文",
  en: "English",
};

export function LocaleToggle({ label }: { label: string }) {
  return (
    <ChoiceToggle
      separate
      label={label}
      options={DESKTOP_LOCALES.map((value) => ({ value, label: names[value] }))}
      value={useLocale()}
      onChange={(locale) => void setLocale(locale).catch(toastError)}
    />
  );
}
