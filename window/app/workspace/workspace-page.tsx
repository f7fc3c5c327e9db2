import { Suspense, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { IngestItem } from "#harness";
import {
  AgentChatPage,
  Composer,
  EMPTY_AGENT_RUN,
  preloadChatPage,
} from "#window/features/conversation";
import {
  AttachmentTray,
  ChatList,
  DropZone,
  IngestCard,
  LanguageChoice,
  RecordList,
  useAttachmentTray,
} from "#window/features/workspace";
import { useProfiles } from "#window/lib";
import {
  DismissIconButton,
  Mascot,
  OfflineBanner,
  SecureStorageAlert,
  ThemeToggle,
  Toaster,
} from "#window/ui";
import { useChatActions } from "./use-chat-actions.ts";
import { useInjection } from "./use-injection.ts";
import { useSendFlow } from "./use-send-flow.ts";
import { useWorkspaceSearch } from "./use-workspace-search.ts";

/** The left column: chats, records, and the window's own settings. */
function SideColumn({ chat, openAgent }: { chat?: string; openAgent: (id: string) => void }) {
  const { data } = useProfiles();
  const name = data?.profiles.find(({ id }) => id === data.currentId)?.name;
  return (
    <aside className="flex w-79 shrink-0 flex-col gap-5 border-r border-stone bg-surface px-3 pt-5">
      <h1 className="min-h-6 truncate px-2.5 text-[15px] leading-6 font-semibold">{name}</h1>
      <ChatList selectedId={chat} onSelect={openAgent} onNew={() => openAgent("new")} />
      <RecordList />
      <footer className="-mx-3 flex flex-wrap justify-between gap-3 border-t border-stone p-3">
        <LanguageChoice />
        <ThemeToggle />
      </footer>
    </aside>
  );
}

const renderIngestCard = (item: IngestItem) => <IngestCard item={item} />;

/** The window's one screen. */
export function WorkspacePage() {
  const { t } = useTranslation("common");
  const { search, openAgent, closeStage } = useWorkspaceSearch();
  const { agent: chat } = search;
  const sessionId = chat && chat !== "new" ? chat : null;
  const [run, setRun] = useState(EMPTY_AGENT_RUN);
  const tray = useAttachmentTray();
  const [injection, inject] = useInjection();
  const open = { sessionId, run, tray, inject };
  const { isSending, sendBlocked, canSendNow, sendToAgent } = useSendFlow({ ...open, openAgent });
  const { abortAgent, decideApproval, addFiles } = useChatActions(open);

  useEffect(() => void requestIdleCallback(preloadChatPage), []);

  return (
    <DropZone onFiles={addFiles}>
      <div className="flex h-full">
        <SideColumn chat={chat} openAgent={openAgent} />
        <main className="relative min-w-0 flex-1">
          {chat ? (
            <>
              <Suspense>
                <AgentChatPage
                  key={chat}
                  sessionId={chat}
                  onRunStateChange={setRun}
                  renderIngestCard={renderIngestCard}
                />
              </Suspense>
              <DismissIconButton
                className="absolute top-4 right-4"
                label={t("close")}
                onClick={closeStage}
              />
            </>
          ) : (
            <div className="grid h-full place-items-center pb-30">
              <Mascot size={72} />
            </div>
          )}
          <Composer
            busy={isSending}
            sendBlocked={sendBlocked}
            running={run.running}
            pending={run.pendingSteers}
            inject={injection}
            onSubmit={(text) => void sendToAgent(text)}
            canSend={canSendNow}
            onAbort={() => void abortAgent()}
            onFiles={addFiles}
            tray={tray}
            approvals={run.approvals}
            onDecide={decideApproval}
          >
            <AttachmentTray tray={tray} />
          </Composer>
          <Toaster />
          <OfflineBanner />
          <SecureStorageAlert />
        </main>
      </div>
    </DropZone>
  );
}
