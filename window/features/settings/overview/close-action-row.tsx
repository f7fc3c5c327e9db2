/*
 * Lets the user pick what closing does, reading and writing the stored value through
 * window.kestrilon.closeAction. The row stays absent until a stored value has been read.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ChoiceToggle, toastError } from "#window/ui";
import { SettingRow } from "./setting-row.tsx";

const CHOICES = ["ask", "tray", "quit"] as const;
type Choice = (typeof CHOICES)[number];

/** What closing the window does, on a system that has a tray. */
export function CloseActionRow() {
  const { t } = useTranslation("settings", { keyPrefix: "overview.closeAction" });
  // Null means not read yet, and stays so where closeAction is not available or the read fails;
  // the row then draws nothing.
  const [choice, setChoice] = useState<Choice | null>(null);
  useEffect(() => {
    const { available, get } = window.kestrilon.closeAction;
    if (available)
      get().then(
        (stored) => setChoice(stored ?? "ask"),
        () => {},
      );
  }, []);
  if (!choice) return null;

  function choose(next: Choice): void {
    setChoice(next);
    // "ask" is stored as null, the mirror of the read above. The choice shows at once, and a
    // failed write puts back the one from before the press.
    window.kestrilon.closeAction.set(next === "ask" ? null : next).catch((error: unknown) => {
      setChoice(choice);
      toastError(error);
    });
  }

  return (
    <SettingRow label={t("label")} note={t("help")}>
      <ChoiceToggle
        label={t("label")}
        options={CHOICES.map((value) => ({ value, label: t(value) }))}
        value={choice}
        onChange={choose}
      />
    </SettingRow>
  );
}
