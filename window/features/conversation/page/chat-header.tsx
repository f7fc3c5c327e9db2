import { Trash2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ApprovalKind, SessionHeader, Snapshot } from "#harness";
import { askDeleteSession, pickCwd, waitingLabel } from "#window/chats";
import { cwdLabel, harness, i18n, tildeCwd, useRelativeDay } from "#window/lib";
import { Button, FolderIcon, GlassIconButton, toast, toastError } from "#window/ui";
import { firstUserText } from "../transcript/groups.ts";
import { SessionMenu } from "./session-menu.tsx";

async function repickCwd(sessionId: string): Promise<void> {
  const cwd = await pickCwd();
  if (!cwd) return;
  await harness.rpc("session/set-cwd", { sessionId, cwd });
  toast(i18n.t("agent:chat.cwdSwitched"), "info", 5000);
}

function WorkingFolder({ header, isRunning }: { header: SessionHeader; isRunning: boolean }) {
  const { t } = useTranslation("agent");
  const { sessionId, cwd, cwdManaged, cwdMissing } = header;
  if (cwdManaged && !cwdMissing) return null;
  return (
    <>
      <span
        title={tildeCwd(cwd)}
        className={`flex min-w-0 items-center gap-1 ${cwdMissing ? "text-error" : ""}`}
      >
        <FolderIcon />
        <span className="truncate">
          {cwdMissing ? `${t("chat.cwdMissing")} · ${cwdLabel(header)}` : cwdLabel(header)}
        </span>
      </span>
      {cwdMissing && (
        <Button
          variant="link"
          size="inline"
          className="font-normal"
          disabled={isRunning}
          onClick={() => void repickCwd(sessionId).catch(toastError)}
        >
          {t("chat.repickCwd")}
        </Button>
      )}
    </>
  );
}

/** The kind of the first request that waits for the user. */
type Waiting = ApprovalKind | undefined;

function SessionMeta({
  snapshot: { header, run, transcript },
  waiting,
}: {
  snapshot: Snapshot;
  waiting: Waiting;
}) {
  const { t } = useTranslation("agent");
  const isRunning = run.status === "running";
  // The header arrives only when something in it changes, not with every message.
  const changedAt = Math.max(header.updatedAt, transcript.at(-1)?.ts ?? 0);
  const changed = useRelativeDay(new Date(changedAt).toISOString());
  return (
    <>
      <span className="shrink-0">{changed}</span>
      {isRunning && (
        <span
          aria-hidden
          className={`flex shrink-0 items-center gap-1.5 ${waiting ? "text-warning" : ""}`}
        >
          <span className="size-1.5 rounded-full bg-current motion-safe:animate-breathe" />
          {waiting ? waitingLabel(waiting) : t("chat.runStatus.running")}
        </span>
      )}
      <WorkingFolder header={header} isRunning={isRunning} />
    </>
  );
}

/** Tells users of a screen reader that the agent works, waits for them or has answered. */
function RunStatus({ status, waiting }: { status: Snapshot["run"]["status"]; waiting: Waiting }) {
  const { t } = useTranslation("agent");
  return (
    <p role="status" className="sr-only">
      {waiting && waitingLabel(waiting)}
      {!waiting && status !== "idle" && t(`sessionList.activity.${status}`)}
    </p>
  );
}

interface ChatHeaderProps {
  snapshot: Snapshot | null;
  /** The chat is still to be made; any other has no title until it is loaded. */
  isNew: boolean;
  waiting: Waiting;
  onDeleted: (sessionId: string) => void;
}

export function ChatHeader({ snapshot, isNew, waiting, onDeleted }: ChatHeaderProps) {
  const { t } = useTranslation(["agent", "common"]);
  const title =
    snapshot?.header.title?.trim() ||
    firstUserText(snapshot?.transcript ?? []) ||
    (snapshot || isNew ? t("session.untitled") : "");

  async function remove(header: SessionHeader): Promise<void> {
    if (await askDeleteSession(header)) onDeleted(header.sessionId);
  }
  return (
    <header className="mx-auto flex w-column items-center gap-2 pt-2 pb-2">
      <div className="min-w-0 flex-1">
        <h1 className="min-h-lh truncate text-[15px] font-semibold" title={title}>
          {title}
        </h1>
        <div className="flex h-5 items-center gap-3 text-[11.5px] text-hint">
          {snapshot && <SessionMeta snapshot={snapshot} waiting={waiting} />}
        </div>
      </div>
      {snapshot && (
        <>
          <RunStatus status={snapshot.run.status} waiting={waiting} />
          <SessionMenu snapshot={snapshot} />
          <GlassIconButton
            className="hover:border-error hover:text-error"
            title={t("common:delete")}
            aria-label={t("common:delete")}
            onClick={() => void remove(snapshot.header).catch(toastError)}
          >
            <Trash2 size={12} />
          </GlassIconButton>
        </>
      )}
    </header>
  );
}
