/*
 * Draws chats as rows that open on click and reveal archive, rename and delete buttons on hover or
 * keyboard focus. `ChatRows` works out which row is selected and hands the callbacks down.
 * Renaming refreshes the session lists itself, whereas a deletion is reported to the parent
 * through `onDeleted`. Errors of renaming and deleting end up in a toast.
 */
import { Archive, ArchiveRestore, Pencil, Trash2 } from "lucide-react";
import { memo, type ComponentProps } from "react";
import { useTranslation } from "react-i18next";
import type { SessionListItem } from "#harness";
import {
  askDeleteSession,
  canArchiveSession,
  chatTitle,
  isSessionArchived,
  useSetSessionArchived,
} from "#window/chats";
import { agentLabel, harness, i18n, refreshSessionLists, useRelativeDay } from "#window/lib";
import { classes, NamedIconButton, prompt, toastError } from "#window/ui";
import { ActivityTag } from "./activity-tag.tsx";

export interface ChatActions {
  onSelect: (sessionId: string) => void;
  onDeleted: (sessionId: string) => void;
}

/** A small action of a row; when it is off, its tooltip still tells why. */
export function RowButton(props: ComponentProps<typeof NamedIconButton>) {
  // A disabled button still has to receive the pointer for its tooltip to open, hence the
  // pointer-events class. Props are spread last, so a caller's `className` replaces this one
  // instead of adding to it.
  return (
    <NamedIconButton
      size="icon-xs"
      iconSize={12}
      className="disabled:pointer-events-auto disabled:cursor-default"
      {...props}
    />
  );
}

async function rename({ sessionId, title }: SessionListItem): Promise<void> {
  const initialValue = title?.trim() ?? "";
  const entered = await prompt({
    title: i18n.t("agent:sessionList.renameTitle"),
    placeholder: i18n.t("agent:sessionList.namePlaceholder"),
    initialValue,
  });
  // A cancelled prompt, an empty entry or the unchanged title sends no request. The comparison is
  // with the trimmed title, so confirming the offered text changes nothing.
  if (!entered || entered === initialValue) return;
  await harness.rpc("session/rename", { sessionId, title: entered });
  // Reached only when the rename succeeded; a rejected request goes to the caller's `catch`
  // instead.
  await refreshSessionLists();
}

const ChatRow = memo(function ChatRow({
  chat,
  isSelected,
  onSelect,
  onDeleted,
}: ChatActions & { chat: SessionListItem; isSelected: boolean }) {
  const { t } = useTranslation(["agent", "common"]);
  const { sessionId } = chat;
  // `updatedAt` is a number, while the hook is given an ISO string.
  const changed = useRelativeDay(new Date(chat.updatedAt).toISOString());
  const setArchived = useSetSessionArchived();
  const isArchived = isSessionArchived(chat);
  // Serves as both reason and flag: a text when an active chat can't be archived now, else
  // undefined. Archived chats never get it, so restoring isn't held back by their activity.
  const busy =
    !isArchived && !canArchiveSession(chat.activity) ? t("sessionList.archiveBusy") : undefined;
  // `onDeleted` runs only if `askDeleteSession` resolves to a truthy value.
  const remove = async () => (await askDeleteSession(chat)) && onDeleted(sessionId);

  // The actions lie beside the row's button, not within it, because buttons can't be nested in
  // HTML. They cover the agent's label, which turns invisible but keeps its width, so the title
  // doesn't shift on hover.
  return (
    <li className="group/row relative">
      <button
        type="button"
        aria-current={isSelected}
        aria-description={busy}
        className={classes(
          "focus-ring block w-full cursor-pointer rounded-card px-2.5 py-1.5 text-left transition-colors [--ring-offset:-2px] group-hover/row:bg-ink/5",
          isSelected && "bg-accent/12 group-hover/row:bg-accent/12",
        )}
        onClick={() => onSelect(sessionId)}
      >
        <span className="flex items-baseline gap-2">
          <span className="min-w-0 flex-1 truncate text-ink">{chatTitle(chat.title)}</span>
          <span className="min-w-16 shrink-0 text-right text-[10.5px] text-hint group-focus-within/row:invisible group-hover/row:invisible">
            {agentLabel(chat.provider)}
          </span>
        </span>
        <span className="flex justify-between gap-3 text-[11px] text-hint tabular-nums">
          {changed}
          <ActivityTag {...chat.activity} />
        </span>
      </button>
      <div className="absolute top-1.25 right-1.5 hidden group-focus-within/row:flex group-hover/row:flex">
        <RowButton
          icon={isArchived ? ArchiveRestore : Archive}
          label={busy ?? t(isArchived ? "sessionList.restore" : "sessionList.archive")}
          disabled={busy !== undefined || setArchived.isPending}
          onClick={() => setArchived.mutate({ sessionId, archived: !isArchived })}
        />
        <RowButton
          icon={Pencil}
          label={t("sessionList.renameTip")}
          onClick={() => void rename(chat).catch(toastError)}
        />
        <RowButton
          icon={Trash2}
          label={t("common:delete")}
          data-tone="danger"
          onClick={() => void remove().catch(toastError)}
        />
      </div>
    </li>
  );
});

interface ChatRowsProps extends ChatActions {
  chats: readonly SessionListItem[];
  selectedId: string | undefined;
}

/**
 * Passing a boolean instead of `selectedId` lets the memoised rows skip a change of selection:
 * with unchanged chats and callbacks, only the row that loses it and the one that gains it render
 * again.
 */
export function ChatRows({ chats, selectedId, ...actions }: ChatRowsProps) {
  return (
    <ul className="flex flex-col gap-px">
      {chats.map((chat) => (
        <ChatRow
          key={chat.sessionId}
          chat={chat}
          isSelected={chat.sessionId === selectedId}
          {...actions}
        />
      ))}
    </ul>
  );
}
