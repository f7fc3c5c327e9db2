import { useEffect, useRef } from "react";
import type { SettingsView } from "#window/features/settings";
import { Store, useModelPrefs, useProviders, useStore } from "#window/lib";

const page = new Store<SettingsView | null>(null);

/** Opens the settings over the workspace. */
export function openProfile(view: SettingsView = "models"): void {
  page.set(view);
}

export function closeProfile(): void {
  page.set(null);
}

/** The page that the settings were opened at; null while they are closed. */
export function useProfilePage(): SettingsView | null {
  return useStore(page);
}

/** Leads to the settings when the program starts without a model that it could use. */
export function useStartWithoutModel(): void {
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
