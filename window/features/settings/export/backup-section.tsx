import { useState } from "react";
import { useTranslation } from "react-i18next";
import { errorTextFor } from "#window/lib";
import { messageOf } from "#text";
import { bringIntoView, Spinner } from "#window/ui";
import type { Actions } from "./backup-actions.ts";
import { BackupRow } from "./backup-row.tsx";
import { RestoreRow } from "./restore-row.tsx";

/** Everything in one file, and back again. One action runs at a time. */
export function BackupSection() {
  const { t } = useTranslation("settings", { keyPrefix: "backup" });
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const actions: Actions = {
    busy,
    run(action) {
      if (busy) return;
      setBusy(true);
      setFailure(null);
      action()
        .catch((error: unknown) => setFailure(messageOf(error)))
        .finally(() => setBusy(false));
    },
  };

  return (
    <div className="space-y-5 border-t border-stone pt-6">
      <BackupRow {...actions} />
      <RestoreRow {...actions} />
      {busy && (
        <output
          ref={bringIntoView}
          className="flex scroll-mb-6 items-center gap-2 text-[12px] text-hint"
        >
          <Spinner />
          {t("working")}
        </output>
      )}
      {failure !== null && (
        <p
          ref={bringIntoView}
          role="alert"
          className="scroll-mb-6 text-[12px] leading-5 text-error"
        >
          {(failure.startsWith("backup_") && errorTextFor(failure)) || t("errors.backup_failed")}
        </p>
      )}
    </div>
  );
}
