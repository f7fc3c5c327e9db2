/*
 * Lets the user pick the interface language from the supported locales. The choice on show is read
 * from the shared locale, not kept here.
 */
import { useTranslation } from "react-i18next";
import { DESKTOP_LOCALES, type DesktopLocale } from "#catalogue";
import { errorText, setLocale, useLocale } from "#window/lib";
import { ChoiceToggle, toast } from "#window/ui";

// Each language in its own words, so that nobody gets lost in another.
const names: Record<DesktopLocale, string> = {
  zh: "简体中文",
  "zh-Hant": "繁體中文",
  en: "English",
};

export function LanguageChoice() {
  const { t } = useTranslation("settings");
  return (
    <ChoiceToggle
      separate
      label={t("overview.uiLanguage")}
      options={DESKTOP_LOCALES.map((value) => ({ value, label: names[value] }))}
      value={useLocale()}
      onChange={(locale) => {
        // `setLocale` is asynchronous; a rejection is caught here and shown as an error toast for
        // 5 seconds.
        setLocale(locale).catch((error: unknown) => toast(errorText(error), "error", 5000));
      }}
    />
  );
}
