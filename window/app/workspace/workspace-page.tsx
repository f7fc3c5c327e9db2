import { Settings } from "lucide-react";
import { Suspense, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { IngestItem } from "#harness";
import {
  AgentChatPage,
  Composer,
  EMPTY_AGENT_RUN,
  preloadChatPage,
} from "#window/features/conversation";
import { SettingsPage } from "#window/features/settings";
import {
  AttachmentTray,
  ChatList,
  DropZone,
  IngestCard,
  LanguageChoice,
  LibraryStage,
  RecordList,
  useAttachmentTray,
} from "#window/features/workspace";
import { useProfiles } from "#window/lib";
import {
  DismissIconButton,
  GhostIconButton,
  OfflineBanner,
  SecureStorageAlert,
  ThemeToggle,
  Toaster,
} from "#window/ui";
import {
  closeProfile,
  openProfile,
  useProfilePage,
  useStartWithoutModel,
} from "./profile-drawer.ts";
import { frame, sign } from "../frame.ts";
import { useChatActions } from "./use-chat-actions.ts";
import { useInjection } from "./use-injection.ts";
import { useSendFlow } from "./use-send-flow.ts";
import { useWorkspaceSearch } from "./use-workspace-search.ts";

/** The program's sign and name; the library's own name where there are several. */
function Brand() {
  const { data } = useProfiles();
  const { profiles = [], currentId } = data ?? {};
  return (
    <header className={frame.brand}>
      <img src={sign} alt="" decoding="sync" className={frame.sign} />
      <h1 className={frame.name}>Kestrilon</h1>
      {profiles.length > 1 && (
        <span className="min-w-0 truncate text-[12px] text-hint">
          {profiles.find(({ id }) => id === currentId)?.name}
        </span>
      )}
    </header>
  );
}

/** The left column: chats, records, and the window's own settings. */
function SideColumn({ chat, openAgent }: { chat?: string; openAgent: (id: string) => void }) {
  return (
    <aside className={frame.column}>
      <Brand />
      <ChatList selectedId={chat} onSelect={openAgent} onNew={() => openAgent("new")} />
      <RecordList />
      <footer className="-mx-3 flex flex-wrap justify-between gap-3 border-t border-stone p-3">
        <LanguageChoice />
        <ThemeToggle />
      </footer>
    </aside>
  );
}

function SettingsButton() {
  const { t } = useTranslation("workspace");
  const label = t("workspace.settings");
  return (
    <GhostIconButton title={label} aria-label={label} onClick={() => openProfile()}>
      <Settings size={15} strokeWidth={1.8} aria-hidden />
    </GhostIconButton>
  );
}

const renderIngestCard = (item: IngestItem) => <IngestCard item={item} />;

/** The window's one screen. */
export function WorkspacePage() {
  const { t } = useTranslation("common");
  const { search, openAgent, openMadeAgent, closeStage } = useWorkspaceSearch();
  const profilePage = useProfilePage();
  useStartWithoutModel();
  const { agent: chat } = search;
  const sessionId = chat && chat !== "new" ? chat : null;
  const [run, setRun] = useState(EMPTY_AGENT_RUN);
  const tray = useAttachmentTray();
  const [injection, inject] = useInjection();
  const open = { sessionId, run, tray, inject };
  const { isSending, sendBlocked, canSendNow, sendToAgent } = useSendFlow({
    ...open,
    openAgent: openMadeAgent,
  });
  const { abortAgent, decideApproval, addFiles } = useChatActions(open);

  function uploadFirst(files: File[]): void {
    addFiles(files);
    tray.setMode("memory");
  }

  // The first screen has the processor for itself.
  useEffect(() => void setTimeout(preloadChatPage, 1000), []);

  return (
    <DropZone
      onFiles={(files) => {
        closeProfile(); // The tray shows what was dropped.
        addFiles(files);
      }}
    >
      <div className={frame.window}>
        <SideColumn
          chat={chat}
          openAgent={(id) => {
            closeProfile();
            openAgent(id);
          }}
        />
        <main className="@container relative min-w-0 flex-1">
          <div className="contents" inert={profilePage !== null}>
            {chat ? (
              <Suspense>
                <AgentChatPage
                  key={chat}
                  sessionId={chat}
                  onRunStateChange={setRun}
                  renderIngestCard={renderIngestCard}
                />
              </Suspense>
            ) : (
              <div className="grid h-full place-items-center pt-13 pb-[calc(var(--composer-h,96px)+58px)]">
                <LibraryStage onUpload={uploadFirst} />
              </div>
            )}
            <div className="absolute top-3 right-4 flex gap-1">
              {chat && <DismissIconButton label={t("close")} onClick={closeStage} />}
              <SettingsButton />
            </div>
            <Composer
              covered={profilePage !== null}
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
          </div>
          <Suspense>
            {profilePage && (
              <SettingsPage key={profilePage} initialView={profilePage} onClose={closeProfile} />
            )}
          </Suspense>
          <Toaster />
          <OfflineBanner />
          <SecureStorageAlert />
        </main>
      </div>
    </DropZone>
  );
}
