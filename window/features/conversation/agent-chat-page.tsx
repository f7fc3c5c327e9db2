import { useEffect, useEffectEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { Snapshot } from "#harness";
import { retryAgentSession, useAgentSession } from "#window/lib";
import { KiteState } from "#window/states";
import { ErrorState, Skeleton } from "#window/ui";
import { agentRunState, EMPTY_AGENT_RUN, waitingLabel, type AgentRunState } from "#window/chats";
import { firstUserText } from "./transcript/groups.ts";
import { Transcript } from "./transcript/transcript.tsx";

export interface AgentChatPageProps {
  /** A chat, or "new" for one still to be made. Give the page a `key` of it: one page, one chat. */
  sessionId: string;
  /** Told whenever something in it changes, and of `EMPTY_AGENT_RUN` when the page goes. */
  onRunStateChange: (state: AgentRunState) => void;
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

function Title({ snapshot }: { snapshot: Snapshot | null }) {
  const { t } = useTranslation(["agent", "model"]);
  const transcript = snapshot?.transcript ?? [];
  const title =
    snapshot?.header.title?.trim() || firstUserText(transcript) || t("session.untitled");
  const waiting = transcript.find((item) => item.kind === "approval" && item.status === "pending");
  return (
    <header className="mx-auto flex w-column items-center gap-3 pt-2 pb-3">
      <h1 className="min-w-0 truncate text-[15px] font-semibold" title={title}>
        {title}
      </h1>
      {snapshot?.run.status === "running" && (
        <span
          className={`flex shrink-0 items-center gap-1.5 text-[11.5px] ${waiting ? "text-warning" : "text-hint"}`}
        >
          <span aria-hidden className="size-1.5 animate-breathe rounded-full bg-current" />
          {waiting?.kind === "approval"
            ? waitingLabel(waiting.request.kind)
            : t("chat.runStatus.running")}
        </span>
      )}
    </header>
  );
}

function TranscriptSkeleton() {
  const { t } = useTranslation("common");
  return (
    <div
      aria-busy
      role="status"
      aria-label={t("loading")}
      className="mx-auto w-column space-y-10 pt-6"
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
export function AgentChatPage({ sessionId, onRunStateChange }: AgentChatPageProps) {
  const { t } = useTranslation("agent");
  const isNew = sessionId === "new";
  const { snapshot, error } = useAgentSession(isNew ? null : sessionId);
  useRunStateReport(snapshot ? agentRunState(snapshot) : EMPTY_AGENT_RUN, onRunStateChange);
  const retry = () => retryAgentSession(sessionId);

  function content() {
    if (!snapshot && error)
      return (
        <ErrorState
          className="m-auto pb-32"
          title={t("chat.loadErrorTitle")}
          error={error}
          onRetry={retry}
        />
      );
    if (!snapshot && !isNew) return <TranscriptSkeleton />;
    return (
      <Transcript
        items={snapshot?.transcript ?? []}
        running={snapshot?.run.status === "running"}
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
      <Title snapshot={snapshot} />
      {snapshot !== null && error !== null && (
        <div className="mx-auto w-column pb-3">
          <ErrorState variant="inline" error={error} onRetry={retry} />
        </div>
      )}
      {content()}
    </div>
  );
}
