import { SettingsPage } from "#window/features/settings";
import { useStore } from "#window/lib";
import { overlayOf } from "../address-operations.ts";
import { currentAddress, go } from "../address.ts";
import { closeProfile, leaveSettings, openProfile, settingsView } from "../page-state.ts";

/** A record's page, the activity page and the file pane may show what was erased; a chat is kept. */
function closeErased(): void {
  const overlay = overlayOf(currentAddress());
  if (overlay && overlay !== "agent") go.closeStage();
  else go.closeFile();
}

export function SettingsPlace() {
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
