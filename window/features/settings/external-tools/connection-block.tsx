import { Terminal } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { Connection } from "#api";
import { agentLabel, profileLabel } from "#window/lib";
import { Button } from "#window/ui";
import { CARD, StatePill } from "../page-parts.tsx";
import { PermissionFields } from "./permission-fields.tsx";
import type { ExternalTools } from "./use-external-tools.ts";

/** One authorised client: how it stands, what it may do, and the way to end that. */
export function ConnectionBlock({
  connection,
  tools: { install, permit, revoke },
}: {
  connection: Connection;
  tools: ExternalTools;
}) {
  const { t } = useTranslation("settings", { keyPrefix: "externalTools" });
  const { id, client, profileId, profileName, permissions, status, installed } = connection;
  const state = status === "active" && !installed ? "authorized" : status;
  return (
    <li className={`${CARD} space-y-3.5 p-4`}>
      <div className="flex flex-wrap items-center gap-3">
        <Terminal size={16} aria-hidden className="shrink-0 text-hint" />
        <div className="min-w-24 flex-1">
          <h3 className="text-[13px] font-medium">{agentLabel(client)}</h3>
          <p className="truncate text-[11.5px] text-hint">
            {profileLabel(profileId, profileName)} · <code>{id.slice(0, 8)}</code>
          </p>
        </div>
        <StatePill isLive={state === "active"}>{t(`status.${state}`)}</StatePill>
      </div>
      <div className="flex flex-wrap items-center justify-end gap-3">
        <div className="mr-auto">
          <PermissionFields
            value={permissions}
            disabled={permit.isPending || install.isPending || status === "invalidated"}
            onChange={(changed) => permit.mutate({ id, permissions: changed })}
          />
        </div>
        <Button
          variant="text-danger"
          size="inline"
          className="text-[12px]"
          disabled={revoke.isPending || install.isPending}
          onClick={() => revoke.mutate(id)}
        >
          {t("revoke")}
        </Button>
      </div>
    </li>
  );
}
