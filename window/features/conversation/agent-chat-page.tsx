import { useEffect, useEffectEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { agentRunState, EMPTY_AGENT_RUN, type AgentRunState } from "#window/chats";
import { isSessionGone, retryAgentSession, useAgentSession } from "#window/lib";
import { KiteState } from "#window/states";
import { ErrorState, Skeleton } from "#window/ui";
import { Banners } from "./page/banners.tsx";
import { ChatHeader } from "./page/chat-header.tsx";
import { useContextOf } from "./page/use-context-of.ts";
import { NO_ITEMS, useItemsWith, type ArrivingMessage } from "./transcript/arriving.ts";
import { TranscriptContext, type ChatLinks } from "./transcript/context.ts";
import { Transcript } from "./transcript/transcript.tsx";

export interface AgentChatPageProps {
  /** A chat, or "new" for one still to be made. Give the page a `key` of it: one page, one chat. */
  sessionId: string;
  /** What the user has just said here. Null while no message is on its way; absent while one is to another chat. */
  arriving?: ArrivingMessage | null | undefined;
  /** Called whenever something in it changes, and with `EMPTY_AGENT_RUN` when the page unmounts. */
  onRunStateChange: (state: AgentRunState) => void;
  /** The user has deleted the chat; they may have opened another one since. */
  onDeleted: (sessionId: string) => void;
  /** Has to be a stable object, or every row renders again. */
  links: ChatLinks;
}

/** Reports what the rest of the window follows, once for each change of its value. */
function useRunStateReport(state: AgentRunState, report: (state: AgentRunState) => void) {
  const reported = useRef("");
  useEffect(() => {
    const value = JSON.stringify(state);
    if (value === reported.current) return;
    reported.current = value;
    report(state);
  });
  const leave = useEffectEvent(() => {
    reported.current = "";
    report(EMPTY_AGENT_RUN);
  });
  useEffect(() => leave, []);
}

function TranscriptSkeleton() {
  const { t } = useTranslation("common");
  return (
    <div
      aria-busy
      role="status"
      aria-label={t("loading")}
      className="mx-auto w-column space-y-10 px-9.5 pt-6"
    >
      {[0, 1].map((exchange) => (
        <div key={exchange} className="space-y-3">
          <Skeleton className="mb-6 ml-auto h-9 w-2/5 rounded-[16px]" />
          <Skeleton className="h-3 w-4/5" />
          <Skeleton className="h-3 w-3/5" />
          <Skeleton className="h-3 w-2/3" />
        </div>
      ))}
    </div>
  );
}

/** One chat, as it grows. It fills its parent, which has a height of its own. */
export function AgentChatPage({
  sessionId,
  arriving,
  onRunStateChange,
  onDeleted,
  links,
}: AgentChatPageProps) {
  const { t } = useTranslation("agent");
  const isNew = sessionId === "new";
  const session = useAgentSession(isNew ? null : sessionId);
  const { snapshot, error } = session;
  const run = snapshot ? agentRunState(snapshot) : EMPTY_AGENT_RUN;
  useRunStateReport(run, onRunStateChange);
  const context = useContextOf(sessionId, snapshot, links);
  // A new chat is left as soon as it is made: a message that ends here got nowhere.
  const gotNowhere = isNew && arriving === null;
  const { items, isAwaited } = useItemsWith(arriving, gotNowhere ? NO_ITEMS : snapshot?.transcript);
  const retry = () => retryAgentSession(sessionId);

  function content() {
    if (isSessionGone(session))
      return (
        <p role="alert" className="pt-24 text-center text-hint">
          {t("chat.notFound")}
        </p>
      );
    if (!snapshot && error)
      return (
        <ErrorState
          className="m-auto pb-32"
          title={t("chat.loadErrorTitle")}
          error={error}
          onRetry={retry}
        />
      );
    if (!snapshot && !isNew && !isAwaited) return <TranscriptSkeleton />;
    return (
      <Transcript
        items={items}
        running={run.running || isAwaited}
        empty={
          <div className="m-auto">
            <KiteState title={t("chat.emptyTitle")} subtitle={t("chat.emptySubtitle")} />
          </div>
        }
      />
    );
  }
  return (
    <div className="flex h-full flex-col">
      <ChatHeader
        snapshot={snapshot}
        isNew={isNew}
        waiting={run.approvals[0]?.request.kind}
        onDeleted={onDeleted}
      />
      {snapshot && <Banners snapshot={snapshot} error={error} />}
      <TranscriptContext value={context}>{content()}</TranscriptContext>
    </div>
  );
}
