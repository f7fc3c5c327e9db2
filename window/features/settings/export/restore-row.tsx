import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { BackupPreview } from "#api";
import { useTheme } from "#window/lib";
import { bringIntoView, Button, confirm, Form, Input, Section } from "#window/ui";
import { LONGEST_PASSWORD, unwrap, type Actions } from "./backup-actions.ts";
import { SummaryBox } from "./summary-box.tsx";

/** Verifies a backup file, shows what it holds, and puts it in the place of everything here. */
export function RestoreRow({ busy, run }: Actions) {
  const { t } = useTranslation("settings", { keyPrefix: "backup" });
  const [, setTheme] = useTheme();
  const [password, setPassword] = useState("");
  const [selected, setSelected] = useState(false);
  const [preview, setPreview] = useState<BackupPreview | null>(null);

  async function verify(choose: boolean) {
    setPreview(null);
    setSelected(true);
    setPreview(await unwrap(window.kestrilon.backup.preview({ password, choose })));
  }

  async function askToRestore(token: string) {
    const question = { title: t("confirmTitle"), description: t("confirmBody") };
    if (await confirm({ ...question, confirmText: t("confirm"), tone: "danger" }))
      run(() => restore(token));
  }

  /** It runs to its end also when the section is left meanwhile. */
  async function restore(token: string) {
    const { theme } = await unwrap(window.kestrilon.backup.restore(token));
    if (theme) setTheme(theme);
    setPassword("");
    // Loads the window anew, without the chat or record that is open: it may not have been in the backup.
    location.replace(location.pathname);
  }

  const mayVerifyAgain = selected && !preview;
  function submit(): void {
    run(() => verify(!mayVerifyAgain));
  }

  return (
    <Section title={t("restoreTitle")} help={t("restoreHelp")}>
      <Form onSubmit={submit} className="flex flex-wrap items-center justify-end gap-2">
        <Input
          type="password"
          autoComplete="off"
          className="min-w-64 flex-1"
          maxLength={LONGEST_PASSWORD}
          aria-label={t("restorePassword")}
          placeholder={t("restorePassword")}
          value={password}
          onChange={({ target }) => setPassword(target.value)}
        />
        <Button variant="outline" size="sm" disabled={busy} onClick={() => run(() => verify(true))}>
          {t("select")}
        </Button>
        {mayVerifyAgain && (
          <Button
            variant="outline"
            size="sm"
            disabled={busy}
            onClick={() => run(() => verify(false))}
          >
            {t("verify")}
          </Button>
        )}
      </Form>
      {preview && (
        <>
          <SummaryBox summary={preview.summary} />
          <div ref={bringIntoView} className="flex scroll-mb-6 justify-end">
            <Button size="sm" disabled={busy} onClick={() => void askToRestore(preview.token)}>
              {t("restore")}
            </Button>
          </div>
        </>
      )}
      <ContinueButton busy={busy} run={run} />
    </Section>
  );
}

/** Restored libraries process nothing until the user says so: it may cost money. */
function ContinueButton({ busy, run }: Actions) {
  const { t } = useTranslation("settings", { keyPrefix: "backup" });
  const [paused, setPaused] = useState(false);
  useEffect(() => {
    window.kestrilon.backup.state().then(
      (state) => setPaused(state.paused),
      () => {},
    );
  }, []);

  async function askToGoOn() {
    const title = t("continue");
    const question = { title, description: t("continueHelp"), confirmText: title };
    if (await confirm({ ...question, tone: "primary" })) run(goOn);
  }

  async function goOn() {
    await unwrap(window.kestrilon.backup.continueProcessing());
    setPaused(false);
  }

  return (
    paused && (
      <div className="flex justify-end">
        <Button variant="outline" size="sm" disabled={busy} onClick={() => void askToGoOn()}>
          {t("continue")}
        </Button>
      </div>
    )
  );
}
