/*
 * Draws two groups over the top of the stage: the sign with the wordmark, which lets the pointer
 * through, and the view switch beside the settings button. The current view comes from the
 * address, and a choice goes back there through `go.setView`, wrapped in `leaveSettings`.
 */
import { Settings } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useUpdateState } from "#window/lib";
import { NamedIconButton, SegmentedPill, Wordmark } from "#window/ui";
import sign from "../icon.svg?inline";
import { go, useAddress } from "./address.ts";
import { leaveSettings, openProfile } from "./page-state.ts";

/**
 * Sets the order in the pill. Each value also ends a translation key, as in
 * `workspace.views.graph`, so a new view needs its label there.
 */
const VIEWS = ["graph", "memory", "relations"] as const;

function SettingsButton() {
  const { t } = useTranslation("workspace");
  // Until `data` has arrived, `update.data?.available` is undefined and no dot is drawn.
  const update = useUpdateState();
  return (
    <span className="relative flex">
      <NamedIconButton
        icon={Settings}
        label={t("workspace.settings")}
        onClick={() => openProfile()}
      />
      {Boolean(update.data?.available) && (
        <span
          data-update-dot
          className="absolute top-0.5 right-0.5 size-1.5 rounded-full bg-accent"
        />
      )}
    </span>
  );
}

/** The head of the stage: the program's name, the three views and the settings. */
export function TopBar() {
  const { t } = useTranslation("workspace");
  const view = useAddress((search) => search.view);
  return (
    <>
      {/* In a narrow stage it steps aside for the switch. */}
      <div className="pointer-events-none absolute top-4 left-1/2 z-20 flex -translate-x-1/2 items-center gap-2 @max-[780px]:left-[calc(100%-390px)] @max-[620px]:hidden">
        <img src={sign} alt="" className="size-5.5" />
        <Wordmark height={13} />
      </div>
      <div className="absolute top-3 right-4 z-20 flex items-center gap-2">
        <SegmentedPill
          options={VIEWS.map((value) => ({ value, label: t(`workspace.views.${value}`) }))}
          value={view}
          onChange={leaveSettings(go.setView)}
        />
        <SettingsButton />
      </div>
    </>
  );
}
