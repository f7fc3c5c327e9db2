import { useTranslation } from "react-i18next";
import { useTheme } from "#window/lib";
import { ChoiceToggle } from "./choice-toggle.tsx";

/** Shows the theme in effect; a press makes it the user's own choice. */
export function ThemeToggle() {
  const { t } = useTranslation("ui");
  const [theme, setTheme] = useTheme();
  return (
    <ChoiceToggle
      separate
      label={t("theme.label")}
      options={[
        { value: "dark", label: t("theme.dark") },
        { value: "light", label: t("theme.light") },
      ]}
      value={theme}
      onChange={setTheme}
    />
  );
}
