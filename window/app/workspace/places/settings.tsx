import { useEffect, useRef } from "react";
import { SettingsPage } from "#window/features/settings";
import { useModelPrefs, useProviders, useStore } from "#window/lib";
import { closeProfile, openProfile, settingsView } from "../page-state.ts";

/** Leads to the settings when the program starts without a model that it could use. */
function useStartWithoutModel(): void {
  const { data: models } = useModelPrefs();
  const { data: providers } = useProviders();
  const isStarted = useRef(false);
  useEffect(() => {
    if (isStarted.current || !models || !providers) return;
    isStarted.current = true;
    if (models.effectiveDefaultModel !== null) return;
    openProfile(providers.some(({ configured }) => configured) ? "models" : "models-add");
  }, [models, providers]);
}

export function SettingsPlace() {
  useStartWithoutModel();
  const view = useStore(settingsView);
  return view && <SettingsPage view={view} onViewChange={openProfile} onClose={closeProfile} />;
}
