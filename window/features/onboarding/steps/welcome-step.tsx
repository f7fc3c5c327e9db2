import { useTranslation } from "react-i18next";
import { useTheme } from "#window/lib";
import { ChoiceToggle, ProductIcon, Wordmark } from "#window/ui";
import { Lead, Rise, Title } from "../blocks.tsx";

const THEMES = ["system", "dark", "light"] as const;

export function WelcomeStep() {
  const { t } = useTranslation(["onboarding", "ui"]);
  const [, setTheme, preference] = useTheme();
  return (
    <div className="text-center">
      <Rise order={0} className="flex justify-center">
        <ProductIcon size={56} />
      </Rise>
      <Rise order={1} className="mt-4">
        <Wordmark height={22} />
      </Rise>
      <Title order={2} className="mt-9 text-[34px] leading-tight">
        {t("onboarding.welcomeTitle")}
      </Title>
      <Lead order={3}>
        {t("onboarding.welcomeLead1")}
        <br />
        {t("onboarding.welcomeLead2")}
      </Lead>
      <Rise order={4} className="mt-9 flex items-center justify-center gap-4 text-[12px] text-hint">
        {t("onboarding.appearance")}
        <ChoiceToggle
          separate
          label={t("ui:theme.label")}
          options={THEMES.map((value) => ({ value, label: t(`ui:theme.${value}`) }))}
          value={preference}
          onChange={setTheme}
        />
      </Rise>
    </div>
  );
}
