import { useSessionArchivePending } from "#window/chats";
import { AttachmentTray, Composer } from "#window/features/composer";
import { useAgents, useAllAgentModels, useLocale, useStore } from "#window/lib";
import { useAttachmentTray } from "#window/records";
import { liveSessionOf, overlayOf } from "../address-operations.ts";
import { useAddress } from "../address.ts";
import { ChatControls, MeterControl, ModelControl } from "../composer-controls.tsx";
import { isSettled } from "../first-screen.ts";
import { agentRun, settingsView } from "../page-state.ts";
import { addFiles, chatActions } from "../sending/chat-actions.ts";
import {
  canSendNow,
  queueToAgent,
  sendBlockText,
  sending,
  sendToAgent,
} from "../sending/send-flow.ts";
import { useStageEmpty } from "../stage-empty.ts";

const anyAgent = () => true;
/** Asking a coding agent for its models starts its program. */
const ownAgentOnly = (agent: string) => agent === "kestrilon";

export function ComposerPlace() {
  useLocale(); // Renders again with the language, for the reason of a block.
  const overlay = useAddress(overlayOf);
  const sessionId = useAddress(liveSessionOf);
  const run = useStore(agentRun);
  const tray = useAttachmentTray();
  const isStageEmpty = useStageEmpty();
  const isSending = useStore(sending);
  const settled = useStore(isSettled);
  const { data: agents } = useAgents();
  useAllAgentModels(settled ? agents : undefined);

  const isWanted = overlay ? overlay === "agent" || overlay === "activity" : !isStageEmpty;
  return (
    <Composer
      // Files that were dropped must neither wait nor travel unseen.
      hidden={!isWanted && !tray.items.length && !isSending}
      covered={useStore(settingsView) !== null}
      busy={isSending}
      sendBlocked={sendBlockText(sessionId, run, useSessionArchivePending(sessionId))}
      running={run.running}
      pending={run.pendingSteers}
      queued={run.queued}
      approvals={run.approvals}
      onSubmit={sendToAgent}
      canSend={canSendNow}
      onFiles={addFiles}
      tray={tray}
      {...(sessionId && { ...chatActions(sessionId), onQueue: queueToAgent })}
      controls={
        (!overlay || overlay === "agent") && (
          <ModelControl sessionId={sessionId} mayAsk={settled ? anyAgent : ownAgentOnly} />
        )
      }
      leading={overlay === "agent" && <ChatControls sessionId={sessionId} />}
      trailing={sessionId && <MeterControl sessionId={sessionId} />}
    >
      <AttachmentTray tray={tray} />
    </Composer>
  );
}
