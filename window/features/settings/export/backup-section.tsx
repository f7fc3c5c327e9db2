import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { errorTextFor } from "#window/lib";
import { messageOf } from "#text";
import { bringIntoView, Spinner, toast } from "#window/ui";
import type { Actions } from "./backup-actions.ts";
import { BackupRow } from "./backup-row.tsx";
import { RestoreRow } from "./restore-row.tsx";

const FAILURE_MS = 12_000;

/** Everything in one file, and back again. One action runs at a time. */
export function BackupSection() {
  const { t } = useTranslation("settings", { keyPrefix: "backup" });
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const section = useRef<HTMLDivElement>(null);

  const reasonOf = (code: string) =>
    (code.startsWith("backup_") && errorTextFor(code)) || t("errors.backup_failed");

  /** Whoever has left the section meanwhile must not count on a backup that was never written. */
  function tell(title: string, error: unknown): void {
    const code = messageOf(error);
    if (section.current) setFailure(code);
    else toast(reasonOf(code), "error", FAILURE_MS, title);
  }

  const actionsOf = (title: string): Actions => ({
    busy,
    run(action) {
      if (busy) return;
      setBusy(true);
      setFailure(null);
      action()
        .catch((error: unknown) => tell(title, error))
        .finally(() => setBusy(false));
    },
  });

  return (
    <div ref={section} className="space-y-5 border-t border-stone pt-6">
      <BackupRow {...actionsOf(t("title"))} />
      <RestoreRow {...actionsOf(t("restoreTitle"))} />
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
          {reasonOf(failure)}
        </p>
      )}
    </div>
  );
}
