import { i18n } from "#window/lib";
import { toast } from "#window/ui";
import { openProfile } from "./page-state.ts";

const SHOWN_MS = 20_000;

/** After a restore the libraries process nothing until the user says so, which nobody would guess. */
export function tellOfPause(): void {
  const t = i18n.getFixedT(null, "settings", "backup");
  window.kestrilon.backup.state().then(
    ({ paused }) => {
      const action = { label: t("continue"), onClick: () => openProfile("export") };
      if (paused) toast(t("paused"), "info", SHOWN_MS, undefined, action);
    },
    () => {},
  );
}
