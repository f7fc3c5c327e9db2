import { CircleHelp, Database } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ExternalClient, type Connection, type ExternalPermissions } from "#api";
import { agentLabel, errorText, profileLabel } from "#window/lib";
import { Button, GhostIconButton } from "#window/ui";
import { Failure, Hint } from "../page-parts.tsx";
import { PermissionFields } from "./permission-fields.tsx";
import type { ExternalStatus, ExternalTools } from "./use-external-tools.ts";

const ROW = "border-t border-stone px-5 py-4 text-[12.5px]";
const BESIDE = `${ROW} flex flex-wrap items-center justify-between gap-3`;

function LibraryRow({ name, tools }: { name: string; tools: ExternalTools }) {
  const { t } = useTranslation("settings", { keyPrefix: "externalTools" });
  const { profiles, profileId, isSwitching, install, switchLibrary } = tools;
  return (
    <div className={BESIDE}>
      <span className="flex items-center gap-2">
        <Database size={14} aria-hidden className="text-hint" />
        {t("library")}
      </span>
      {profiles.length > 1 ? (
        <select
          aria-label={t("selectLibrary")}
          aria-busy={isSwitching}
          className="focus-ring h-7.5 max-w-60 cursor-pointer rounded-card border border-stone-strong bg-background px-2 disabled:cursor-default disabled:opacity-55"
          value={profileId}
          disabled={isSwitching || install.isPending}
          onChange={({ target }) => switchLibrary(target.value)}
        >
          {profiles.map((profile) => (
            <option key={profile.id} value={profile.id}>
              {profileLabel(profile.id, profile.name)}
            </option>
          ))}
        </select>
      ) : (
        <span className="truncate text-paper">{name}</span>
      )}
    </div>
  );
}

/** What came of the last install, while the library that it was for is shown. */
function Outcome({ tools: { install, status, isSwitching } }: { tools: ExternalTools }) {
  const { t } = useTranslation("settings", { keyPrefix: "externalTools" });
  if (isSwitching || install.variables?.libraryId !== status?.library.libraryId) return null;
  if (install.isError) return <Failure>{errorText(install.error)}</Failure>;
  return (
    install.isSuccess && (
      <p role="status" className="text-[12px] text-success">
        {t("installed", { client: agentLabel(install.variables.client) })}
      </p>
    )
  );
}

interface SetupFormProps {
  status: ExternalStatus;
  tools: ExternalTools;
  client: ExternalClient;
  onClient: (client: ExternalClient) => void;
  /** The client's connection to the open library. */
  connection: Connection | undefined;
}

/** Authorises a client for the open library and writes its configuration. */
export function SetupForm({
  status: { url, library },
  tools,
  client,
  onClient,
  connection,
}: SetupFormProps) {
  const { t } = useTranslation("settings", { keyPrefix: "externalTools" });
  const [permissions, setPermissions] = useState<ExternalPermissions>({
    read: true,
    ingest: false,
    edit: false,
  });
  const [isHelpOpen, setIsHelpOpen] = useState(false);
  const { install, isSwitching } = tools;
  const { name, ...binding } = library;
  const grantsNothing = !connection && !Object.values(permissions).includes(true);
  return (
    <>
      <LibraryRow name={profileLabel(library.profileId, name)} tools={tools} />
      <div className={BESIDE}>
        {t("client")}
        <div role="group" aria-label={t("client")} className="flex gap-2">
          {ExternalClient.options.map((option) => (
            <Button
              key={option}
              variant="settings-choice"
              size="pill-md"
              aria-pressed={option === client}
              data-active={option === client}
              disabled={install.isPending}
              onClick={() => onClient(option)}
            >
              {agentLabel(option)}
            </Button>
          ))}
        </div>
      </div>
      <div className={`${ROW} space-y-2.5`}>
        {connection ? (
          <Hint>{t(connection.installed ? "alreadyInstalled" : "existingAuthorization")}</Hint>
        ) : (
          <>
            <p>{t("permissions")}</p>
            <PermissionFields
              value={permissions}
              disabled={install.isPending}
              onChange={setPermissions}
            />
            <Hint>{t("editHint")}</Hint>
          </>
        )}
      </div>
      <div className={`${ROW} space-y-2.5`}>
        <div className="flex flex-wrap items-center gap-2">
          <div className="mr-auto">
            {url ? (
              <Hint>
                {t("endpoint")} <code className="text-[11px] text-paper">{url}</code>
              </Hint>
            ) : (
              <Failure>{t("unavailable")}</Failure>
            )}
          </div>
          {!connection?.installed && (
            <Button
              size="sm"
              disabled={!url || install.isPending || isSwitching || grantsNothing}
              onClick={() => install.mutate({ ...binding, client, permissions })}
            >
              {t(install.isPending ? "installing" : connection ? "installExisting" : "install")}
            </Button>
          )}
          <GhostIconButton
            aria-label={t("helpLabel")}
            aria-expanded={isHelpOpen}
            onClick={() => setIsHelpOpen(!isHelpOpen)}
          >
            <CircleHelp size={15} />
          </GhostIconButton>
        </div>
        {isHelpOpen && <Hint>{t("installHelp")}</Hint>}
        <Outcome tools={tools} />
      </div>
    </>
  );
}
