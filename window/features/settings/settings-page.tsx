import { ChevronLeft, X } from "lucide-react";
import { useRef } from "react";
import { useTranslation } from "react-i18next";
import { Button, GhostIconButton } from "#window/ui";
import { ModelAccessSettings } from "#window/models";

/** A page of the settings. */
export type SettingsView = "models" | "models-add";

interface SettingsPageProps {
  view: SettingsView;
  onViewChange: (view: SettingsView) => void;
  onClose: () => void;
}

/** Covers what its parent shows with the settings. */
export function SettingsPage({ view, onViewChange, onClose }: SettingsPageProps) {
  const { t } = useTranslation("settings");
  const title = t(`shell.title.${view}`);
  const scroller = useRef<HTMLDivElement>(null);

  function show(next: SettingsView): void {
    scroller.current?.scrollTo(0, 0);
    onViewChange(next);
  }

  return (
    <section
      aria-label={t("shell.navLabel")}
      className="absolute inset-0 z-30 flex flex-col bg-background transition-opacity duration-150 motion-reduce:transition-none starting:opacity-0"
    >
      <header className="flex h-13 shrink-0 items-center justify-between border-b border-stone px-4">
        <h1 className="flex px-1 text-[14px] font-semibold">
          {view === "models-add" ? (
            <Button
              variant="text"
              size="inline"
              className="-ml-1 gap-1 text-[14px] text-ink"
              title={t("shell.backToModels")}
              onClick={() => show("models")}
            >
              <ChevronLeft size={16} aria-hidden />
              {title}
            </Button>
          ) : (
            title
          )}
        </h1>
        <GhostIconButton title={t("shell.close")} aria-label={t("shell.close")} onClick={onClose}>
          <X size={15} aria-hidden />
        </GhostIconButton>
      </header>
      <div
        ref={scroller}
        className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable_both-edges]"
      >
        <div className="mx-auto max-w-160 px-6 pt-7 pb-16">
          <ModelAccessSettings
            view={view === "models-add" ? "add" : "main"}
            onViewChange={(next) => show(next === "add" ? "models-add" : "models")}
          />
        </div>
      </div>
    </section>
  );
}
