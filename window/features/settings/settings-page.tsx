import { useState } from "react";
import { lazily } from "#window/ui";
import type { PageLinks, SettingsView } from "./pages.tsx";
import { useErase } from "./use-erase.ts";

// Few starts of the program need the drawer; what must outlive it is kept here.
const Drawer = lazily(async () => (await import("./drawer.tsx")).Drawer);

export interface SettingsPageProps extends PageLinks {
  /** The page that is shown; null while the settings are closed. */
  view: SettingsView | null;
  onViewChange: (view: SettingsView) => void;
  onClose: () => void;
  /** The memory is gone: whatever shows a part of it should close. */
  onWiped: () => void;
}

/** Covers what its parent shows with the settings. It stays mounted while it is closed. */
export function SettingsPage({
  view,
  onViewChange,
  onClose,
  onWiped,
  ...links
}: SettingsPageProps) {
  const [addBack, setAddBack] = useState<"root" | "models">("models");
  const erase = useErase({ onWiped, onClose });

  function show(next: SettingsView): void {
    if (next === "models-add") setAddBack(view === "root" ? "root" : "models");
    onViewChange(next);
  }

  return (
    view && (
      <Drawer
        view={view}
        show={show}
        addBack={addBack}
        erase={erase}
        onClose={onClose}
        {...links}
      />
    )
  );
}
