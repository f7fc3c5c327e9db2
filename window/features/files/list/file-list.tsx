import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { archiveNameOf, type ExtractStatus, type SourceExtractStatus } from "#api";
import type { IngestItem } from "#harness";
import { indexSavedOutputs, uniqueOutputs } from "#window/chats";
import {
  attachmentRef,
  outputRef,
  shortCwd,
  sourceRef,
  useSourceStatus,
  type FileRef,
} from "#window/lib";
import { Input, type FileFamily } from "#window/ui";
import { attachmentsOf, type ChatFiles } from "#window/viewers";
import { recordsOf } from "../chat-files.ts";
import { Fold, ListContext, Row } from "./rows.tsx";
import { Dir, savedDot } from "./workspace-tree.tsx";

interface FileListProps {
  current: FileRef;
  /** The cleanup card with which the current file came. */
  ingest: IngestItem | undefined;
  sessionId: string | null;
  chat: ChatFiles | null;
  onOpen: (ref: FileRef) => void;
}

/** The files that belong to the chat beside the pane. */
export function FileList({ current, ingest, sessionId, chat, onOpen }: FileListProps) {
  const { t } = useTranslation("files");
  const [typed, setTyped] = useState("");
  const list = useMemo(
    () => ({ current, onOpen, filter: typed.trim().toLowerCase() }),
    [current, onOpen, typed],
  );
  return (
    <nav aria-label={t("files.paneLabel")} className="flex w-53 flex-col border-l border-stone">
      <div className="p-2 pb-1">
        <Input
          variant="soft"
          placeholder={t("files.filter")}
          aria-label={t("files.filter")}
          value={typed}
          onValueChange={setTyped}
        />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-1.5 pb-2">
        <ListContext value={list}>
          {ingest && <Upload card={ingest} startsOpen={current.kind !== "attachment"} />}
          {sessionId && chat && <ChatGroups sessionId={sessionId} chat={chat} current={current} />}
        </ListContext>
        {!sessionId && (
          <p className="p-2 text-[11.5px] leading-[1.6] text-hint">{t("files.listEmpty")}</p>
        )}
      </div>
    </nav>
  );
}

const DOT: Record<ExtractStatus, string> = {
  done: "bg-success",
  queued: "bg-warning/30",
  running: "bg-warning motion-safe:animate-breathe",
  waiting: "bg-warning/50",
  failed: "bg-error",
  cancelled: "bg-hint",
  interrupted: "bg-error/60",
};

/** A record is named by its file; one without a file of its own counts as a conversation. */
function rowOf(title: string, status?: SourceExtractStatus): { name: string; family?: FileFamily } {
  const { originalFilename: name, mediaType } = status ?? {};
  if (!name || archiveNameOf(name) !== name || mediaType === "conversation")
    return { name: title, family: "conversation" };
  return mediaType === "image" ? { name, family: "image" } : { name };
}

function Upload({ card, startsOpen }: { card: IngestItem; startsOpen: boolean }) {
  const { t } = useTranslation("files");
  const records = recordsOf(card);
  const { data } = useSourceStatus(records.map(({ sourceId }) => sourceId));
  if (records.length === 0) return null;
  const statuses = new Map(data?.items.map((status) => [status.sourceId, status]));
  return (
    <Fold label={t("files.thisUpload")} count={records.length} startsOpen={startsOpen}>
      {records.map(({ sourceId, title }, place) => {
        const status = statuses.get(sourceId);
        const at = status?.extractStatus;
        return (
          <Row
            key={place}
            file={sourceRef(sourceId)}
            {...rowOf(status?.title ?? title, card.origin === "session" ? undefined : status)}
            dot={at && { colour: DOT[at], title: t(`files.status.${at}`) }}
          />
        );
      })}
    </Fold>
  );
}

function ChatGroups({
  sessionId,
  chat,
  current,
}: {
  sessionId: string;
  chat: ChatFiles;
  current: FileRef;
}) {
  const { t } = useTranslation(["files", "agent"]);
  const attachments = attachmentsOf(chat.items);
  const outputs = uniqueOutputs(chat.items, chat).filter(({ inside }) => inside);
  const saved = indexSavedOutputs(chat.items);
  const isListed = current.kind === "output" && outputs.some(({ path }) => path === current.path);
  return (
    <>
      {attachments.length > 0 && (
        <Fold
          label={t("files.sessionAttachments")}
          count={attachments.length}
          startsOpen={current.kind === "attachment"}
        >
          {attachments.map(({ id, name, kind }) => (
            <Row key={id} file={attachmentRef(sessionId, id)} name={name} kind={kind} />
          ))}
        </Fold>
      )}
      {outputs.length > 0 && (
        <Fold label={t("files.sessionOutputs")} count={outputs.length} startsOpen={isListed}>
          {outputs.map(({ path, op }) => (
            <Row
              key={path}
              file={outputRef(sessionId, path)}
              name={path}
              tag={t(`agent:fileCard.op.${op}`)}
              dot={savedDot(saved, path)}
            />
          ))}
        </Fold>
      )}
      <Fold
        label={
          chat.cwdManaged
            ? t("files.workspace")
            : t("files.workspaceAt", { path: shortCwd(chat.cwd) })
        }
        startsOpen={current.kind === "output" && !isListed}
      >
        <Dir key={sessionId} sessionId={sessionId} saved={saved} />
      </Fold>
    </>
  );
}
