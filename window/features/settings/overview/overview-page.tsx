import { Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { AgentSettings } from "#window/models";
import { NamedIconButton, LocaleToggle, Section, ThemeToggle } from "#window/ui";
import { CloseActionRow } from "./close-action-row.tsx";
import { MemoryCounts } from "./memory-counts.tsx";
import { NotificationsRow } from "./notifications-row.tsx";
import { SettingRow } from "./setting-row.tsx";
import { UpdateRow } from "./update-row.tsx";

/** How much the memory holds, and what applies to the whole program. */
export function OverviewPage({ onAddModel }: { onAddModel: () => void }) {
  const { t } = useTranslation("settings", { keyPrefix: "overview" });
  return (
    <div className="*:border-stone *:not-first:border-t">
      <MemoryCounts />
      <SettingRow label={t("appearance")}>
        <ThemeToggle />
      </SettingRow>
      <SettingRow label={t("language")}>
        <LocaleToggle label={t("uiLanguage")} />
      </SettingRow>
      <Section
        className="pt-4 pb-5"
        title={t("modelSelection")}
        help={t("modelHelp")}
        action={<NamedIconButton icon={Plus} label={t("addModel")} onClick={onAddModel} />}
      >
        <AgentSettings />
      </Section>
      <Section className="space-y-0 pt-4" title={t("other")}>
        <NotificationsRow />
        <UpdateRow />
        <CloseActionRow />
      </Section>
    </div>
  );
}
