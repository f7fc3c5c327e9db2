import { Check } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ExportScope } from "#api";
import { errorText } from "#window/lib";
import { Button, ChoiceToggle, Section, Spinner, toast, useChange } from "#window/ui";
import { Hint } from "../page-parts.tsx";
import { BackupSection } from "./backup-section.tsx";
import { exportMemory, type ExportFormat } from "./export-memory.ts";
import { SavedFile } from "./saved-file.tsx";

const SCOPES = ExportScope.options;
const FORMATS = [
  { value: "json", label: "JSON" },
  { value: "markdown", label: "Markdown" },
] as const;

/** The memory as one file, to read or to share. */
export function ExportPage() {
  const { t } = useTranslation("settings", { keyPrefix: "exportPage" });
  const [scopes, setScopes] = useState<ReadonlySet<ExportScope>>(new Set(SCOPES));
  const [format, setFormat] = useState<ExportFormat>("json");
  const [saved, setSaved] = useState<string | null>(null);
  const { mutate: run, isPending } = useChange(
    async () => {
      setSaved(null);
      const path = await exportMemory(scopes, format);
      setSaved(path);
      if (path) toast(t("exported"), "success");
    },
    (error) => toast(errorText(error), "error", 5000),
  );

  return (
    <div className="space-y-6">
      <Section title={t("scopeTitle")}>
        <div role="group" aria-label={t("scopeTitle")} className="flex flex-wrap gap-2">
          {SCOPES.map((scope) => (
            <Button
              key={scope}
              variant="settings-choice"
              size="pill-lg"
              className="gap-1.5 pl-3"
              data-active={scopes.has(scope)}
              aria-pressed={scopes.has(scope)}
              onClick={() => setScopes(scopes.symmetricDifference(new Set([scope])))}
            >
              <Check size={12} aria-hidden className={scopes.has(scope) ? "" : "opacity-20"} />
              {t(`scope.${scope}`)}
            </Button>
          ))}
        </div>
      </Section>
      <Section title={t("format")}>
        <ChoiceToggle label={t("format")} options={FORMATS} value={format} onChange={setFormat} />
      </Section>
      <div className="space-y-3">
        <Button
          fullWidth
          className="h-9"
          aria-label={t("run")}
          disabled={isPending || scopes.size === 0}
          onClick={() => run()}
        >
          {isPending ? <Spinner className="border-on-accent/30 border-t-on-accent" /> : t("run")}
        </Button>
        <Hint>{t("note")}</Hint>
        {saved && <SavedFile path={saved} />}
      </div>
      <BackupSection />
    </div>
  );
}
