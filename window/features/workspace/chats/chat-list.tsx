import { Plus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { SessionListItem } from "#harness";
import { formatRelativeDay, isHarnessStarting, useAllAgentSessions } from "#window/lib";
import { classes, ErrorState, GhostIconButton, InfiniteSentinel, keepFocus } from "#window/ui";
import { ActivityTag } from "./activity-tag.tsx";

interface ChatListProps {
  selectedId: string | undefined;
  onSelect: (sessionId: string) => void;
  onNew: () => void;
}

const STEP = 50;

interface ChatRowProps {
  chat: SessionListItem;
  isSelected: boolean;
  onSelect: () => void;
}

function ChatRow({ chat, isSelected, onSelect }: ChatRowProps) {
  const { t } = useTranslation("agent");
  return (
    <li>
      <button
        type="button"
        aria-current={isSelected}
        className={classes(
          "focus-ring block w-full cursor-pointer rounded-card px-2.5 py-1.5 text-left transition-colors [--ring-offset:-2px] hover:bg-ink/5",
          isSelected && "bg-ink/8 hover:bg-ink/8",
        )}
        onMouseDown={keepFocus}
        onClick={onSelect}
      >
        <span className="block truncate text-ink">
          {chat.title?.trim() || t("session.untitled")}
        </span>
        <span className="flex justify-between gap-3 text-[11px] text-hint tabular-nums">
          {formatRelativeDay(new Date(chat.updatedAt).toISOString())}
          <ActivityTag {...chat.activity} />
        </span>
      </button>
    </li>
  );
}

/** The user's chats, newest first, and the way to a new one. */
export function ChatList({ selectedId, onSelect, onNew }: ChatListProps) {
  const { t } = useTranslation(["sidebar", "agent"]);
  const { data: chats, error, failureReason, refetch } = useAllAgentSessions();
  const [shown, setShown] = useState(STEP);
  return (
    <section aria-labelledby="chats" className="flex max-h-1/2 min-h-0 shrink-0 flex-col">
      <div className="flex items-center justify-between px-2.5 pb-1">
        <h2 id="chats" className="text-[12px] text-hint">
          {t("sidebar.sides.chat")}
        </h2>
        <GhostIconButton
          size="icon-xs"
          title={t("sidebar.newSession")}
          aria-label={t("sidebar.newSession")}
          onMouseDown={keepFocus}
          onClick={onNew}
        >
          <Plus size={15} aria-hidden />
        </GhostIconButton>
      </div>
      {!chats && isHarnessStarting(failureReason) && (
        <p role="status" className="px-2.5 py-1 text-[12px] text-hint">
          {t("agent:sessionList.starting")}
        </p>
      )}
      {!chats && error !== null && !isHarnessStarting(error) && (
        <ErrorState
          className="px-2.5 py-2"
          variant="inline"
          error={error}
          onRetry={() => refetch({ throwOnError: true })}
        />
      )}
      {chats?.length === 0 && (
        <p className="px-2.5 py-1 text-[12px] text-hint">{t("agent:sessionList.emptyTitle")}</p>
      )}
      <ul className="-mr-3 flex min-h-0 flex-col gap-px overflow-y-auto pr-3">
        {chats?.slice(0, shown).map((chat) => (
          <ChatRow
            key={chat.sessionId}
            chat={chat}
            isSelected={chat.sessionId === selectedId}
            onSelect={() => onSelect(chat.sessionId)}
          />
        ))}
        {chats && chats.length > shown && (
          <InfiniteSentinel key={shown} enabled onVisible={() => setShown(shown + STEP)} />
        )}
      </ul>
    </section>
  );
}
