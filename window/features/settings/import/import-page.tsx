/*
 * Holds the import page back until the user has consented. Without a stored consent only the
 * explanation and its button are drawn; `ImportBody`, whose hooks start the scan, isn't mounted
 * until then.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { readStored, useProfiles, writeStored } from "#window/lib";
import { Button, Section } from "#window/ui";
import { ImportBody } from "./import-body.tsx";

const CONSENT_KEY = "kestrilon.cliImport.consent";

function Consent({ onAllow }: { onAllow: () => void }) {
  const { t } = useTranslation("settings", { keyPrefix: "importPage" });
  return (
    <Section title={t("consentTitle")} hint={t("consentHint")}>
      <div className="space-y-4 rounded-card border border-stone bg-surface p-5">
        <ul className="list-disc space-y-2 pl-4 text-[12.5px] leading-5 text-paper marker:text-hint">
          <li>
            {t("consentScopeLead")} <code>~/.claude</code> {t("consentScopeAnd")}{" "}
            <code>~/.codex</code> {t("consentScopeTail")}
          </li>
          <li>{t("consentKeep")}</li>
          <li>{t("consentSend")}</li>
        </ul>
        <div className="flex flex-wrap items-center gap-3">
          <Button onClick={onAllow}>{t("consentOk")}</Button>
          <span className="text-[11.5px] text-hint">{t("consentOnce")}</span>
        </div>
      </div>
    </Section>
  );
}

/** Brings past sessions of the coding agents into the memory. No file is read before the user allows it. */
export function ImportPage({ onImported }: { onImported: () => void }) {
  // The initializer reads the store once per mount, and only the exact value "1" counts as
  // consent.
  const [isAllowed, setIsAllowed] = useState(() => readStored(CONSENT_KEY) === "1");
  // This hook stands above the early return because React needs the same hooks on every render.
  // Until the profiles have loaded the id is undefined and the page stays empty.
  const profileId = useProfiles().data?.currentId;
  function allow() {
    // The stored value spares the question on the next mount, while the state swaps in the body
    // right now.
    writeStored(CONSENT_KEY, "1");
    setIsAllowed(true);
  }
  if (!isAllowed) return <Consent onAllow={allow} />;
  // Picks and results belong to one library.
  return profileId && <ImportBody key={profileId} profileId={profileId} onImported={onImported} />;
}
