import { Check } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ExportScope } from "#api";
import { errorText, revealInFolder, revealLabel } from "#window/lib";
import { Button, ChoiceToggle, Section, Spinner, toastError, toast, useChange } from "#window/ui";
import { exportMemory } from "./export-memory.ts";
import type { ExportFormat } from "./render.ts";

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
        <p className="text-[12px] leading-5 text-hint">{t("note")}</p>
        {saved && <SavedFile path={saved} />}
      </div>
    </div>
  );
}

function SavedFile({ path }: { path: string }) {
  return (
    <div className="flex items-center gap-3 rounded-card border border-success/40 bg-success/8 px-3.5 py-2.5">
      <span title={path} className="min-w-0 flex-1 truncate font-mono text-[11.5px]">
        {path}
      </span>
      <Button
        variant="text-accent"
        size="inline"
        className="text-[12px]"
        onClick={() => void revealInFolder(path).catch(toastError)}
      >
        {revealLabel()}
      </Button>
    </div>
  );
}
