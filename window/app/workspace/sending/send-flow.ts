import { sessionArchiveMutationFilters, sessionSendBlock, type AgentRunState } from "#window/chats";
import { sendOff } from "#window/features/composer";
import { i18n, isOffline, queryClient, Store } from "#window/lib";
import { isForMemory, releasePreviews, splitReadable, tray } from "#window/records";
import { toast, toastError } from "#window/ui";
import { liveSessionOf } from "../address-operations.ts";
import { currentAddress } from "../address.ts";
import { agentRun } from "../page-state.ts";
import { chosenModel, isOnThisComputer } from "./chosen-model.ts";
import { toAgentNow, toMemory, toQueue, type Destination } from "./hand-over.ts";
import { currentPlace } from "./place.ts";

/** A send is under way, and no other can begin. */
export const sending = new Store(false);

const BLOCKS = {
  loading: "agent:chat.loadingBeforeSend",
  archived: "agent:chat.restoreBeforeSend",
} as const;

/** Why nothing can be sent to a chat now, in words. */
export function sendBlockText(
  sessionId: string | null,
  run: AgentRunState,
  isArchiving: boolean,
): string | null {
  if (isArchiving) return i18n.t("agent:chat.updatingArchive");
  const block = sessionSendBlock(sessionId, run);
  return block && i18n.t(BLOCKS[block]);
}

/** Whether the open chat takes messages; a refusal tells its reason. */
export function isChatReady(): boolean {
  const sessionId = liveSessionOf(currentAddress());
  const isArchiving = queryClient.isMutating(sessionArchiveMutationFilters(sessionId)) > 0;
  const blocked = sendBlockText(sessionId, agentRun.get(), isArchiving);
  if (blocked) toast(blocked);
  return !blocked;
}

/** Asked before anything leaves the field. */
export function canSendNow(): boolean {
  if (!isChatReady()) return false;
  if (!isOffline() || isForMemory(tray.get()) || isOnThisComputer(chosenModel(agentRun.get())))
    return true;
  toast(i18n.t("ui:network.sendBlocked"), "error");
  return false;
}

/** Sends what the composer holds, and tells whether it got anywhere. If not, the files are back in the tray. */
async function handOver(text: string, toAgent: Destination): Promise<boolean> {
  const place = currentPlace();
  const taken = tray.take();
  // Decided by what the user saw, also when none of the files can be read any more.
  const destination = isForMemory(taken) ? toMemory : toAgent;

  const { readable, unreadable } = await splitReadable(taken.items);
  if (unreadable.length) {
    const names = unreadable.map(({ name }) => name).join(", ");
    toast(i18n.t("upload:upload.unreadable", { names }), "error", 6000);
    releasePreviews(unreadable);
  }
  const hasArrived = Boolean(await destination(text, readable, place).catch(toastError));
  if (hasArrived) releasePreviews(readable);
  else tray.putBack({ items: readable, mode: taken.mode });
  return hasArrived;
}

export function sendToAgent(text: string): void {
  sending.set(true);
  void sendOff(text, () => handOver(text, toAgentNow)).finally(() => sending.set(false));
}

export const queueToAgent = (text: string): void =>
  void sendOff(text, () => handOver(text, toQueue));
