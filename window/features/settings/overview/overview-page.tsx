/*
 * Lays out the first page of the settings from parts that load and save their own data: the
 * counts, appearance, language, model choice and the remaining rows. The page itself keeps no
 * state and passes on just two wishes, to open model access and to add a model.
 */
import { Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import { AgentSettings } from "#window/models";
import { Button, NamedIconButton, LocaleToggle, Section, ThemeToggle } from "#window/ui";
import { CloseActionRow } from "./close-action-row.tsx";
import { MemoryCounts } from "./memory-counts.tsx";
import { NotificationsRow } from "./notifications-row.tsx";
import { SettingRow } from "./setting-row.tsx";
import { UpdateRow } from "./update-row.tsx";

interface OverviewProps {
  /**
   * The model pages have no row in the navigation, so this and onAddModel are the ways to them
   * from here.
   */
  onModelAccess: () => void;
  onAddModel: () => void;
}

/** How much the memory holds, and what applies to the whole program. */
export function OverviewPage({ onModelAccess, onAddModel }: OverviewProps) {
  const { t } = useTranslation("settings", { keyPrefix: "overview" });
  // A second translator, so that the button to model access bears the same title text as that
  // page.
  const { t: title } = useTranslation("settings", { keyPrefix: "shell.title" });
  // The dividing line goes to direct children except the first, so the rows inside the last
  // section get none from here.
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
        action={
          <div className="flex items-center gap-2">
            {/* Failures of a model send the user to the settings for this name. */}
            <Button
              variant="text-accent"
              size="inline"
              className="text-[12px]"
              onClick={onModelAccess}
            >
              {title("models")}
            </Button>
            <NamedIconButton icon={Plus} label={t("addModel")} onClick={onAddModel} />
          </div>
        }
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
