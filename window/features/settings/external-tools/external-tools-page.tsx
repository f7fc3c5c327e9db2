import { Terminal } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ExternalClient } from "#api";
import { Section } from "#window/ui";
import { CARD, Failure, Hint } from "../page-parts.tsx";
import { ConnectionBlock } from "./connection-block.tsx";
import { SetupForm } from "./setup-form.tsx";
import { useExternalTools } from "./use-external-tools.ts";

/** Lets Claude Code and Codex reach the memory from outside the program, as far as the user allows. */
export function ExternalToolsPage() {
  const { t } = useTranslation("settings", { keyPrefix: "externalTools" });
  const { t: common } = useTranslation("common");
  const tools = useExternalTools();
  const [client, setClient] = useState<ExternalClient>("claude");
  const { status, isUnavailable } = tools;
  const active = status?.connections.find(
    (one) => one.client === client && one.status === "active",
  );

  function choose(chosen: ExternalClient): void {
    tools.install.reset();
    setClient(chosen);
  }
  return (
    <div className="space-y-7">
      <section className={CARD}>
        <header className="flex gap-3 p-5">
          <Terminal size={18} aria-hidden className="mt-0.5 shrink-0 text-accent" />
          <div className="space-y-1">
            <h2 className="text-[14px] font-semibold">{t("title")}</h2>
            <Hint>{t("hint")}</Hint>
            {isUnavailable && <Failure>{t("unavailable")}</Failure>}
          </div>
        </header>
        {!status && !isUnavailable && (
          <div className="border-t border-stone px-5 py-4">
            <Hint>{common("loading")}</Hint>
          </div>
        )}
        {status && (
          <SetupForm
            status={status}
            tools={tools}
            client={client}
            onClient={choose}
            connection={active}
          />
        )}
      </section>
      {status && (
        <Section title={t("connections")} hint={active && t("editHint")}>
          {!status.connections.length && <Hint>{t("emptyConnections")}</Hint>}
          <ul aria-label={t("connections")} className="space-y-2.5">
            {status.connections.map((connection) => (
              <ConnectionBlock key={connection.id} connection={connection} tools={tools} />
            ))}
          </ul>
        </Section>
      )}
    </div>
  );
}
