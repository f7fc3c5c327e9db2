import { useEffect, useRef } from "react";
import { SettingsPage } from "#window/features/settings";
import { useModelPrefs, useProviders, useStore } from "#window/lib";
import { overlayOf } from "../address-operations.ts";
import { currentAddress, go } from "../address.ts";
import { closeProfile, leaveSettings, openProfile, settingsView } from "../page-state.ts";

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

/** A record's page, the activity page and the file pane may show what was erased; a chat is kept. */
function closeErased(): void {
  const overlay = overlayOf(currentAddress());
  if (overlay && overlay !== "agent") go.closeStage();
  else go.closeFile();
}

export function SettingsPlace() {
  useStartWithoutModel();
  return (
    <SettingsPage
      view={useStore(settingsView)}
      onViewChange={openProfile}
      onClose={closeProfile}
      onWiped={closeErased}
      onImported={leaveSettings(go.openActivity)}
      onOpenSource={leaveSettings(go.openSource)}
    />
  );
}
