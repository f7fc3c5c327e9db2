/*
 * Carries the composer's text and files through one send. `canSendNow` is the gate and
 * `sendToAgent` does the work without asking it again, so a caller has to ask first. Between them
 * `isSending` marks the time from taking the files to the end of the hand-over.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { sessionSendBlock, type AgentRunState } from "#window/features/conversation";
import {
  releasePreviews,
  splitReadable,
  type AttachmentTrayState,
} from "#window/features/workspace";
import { cleanEngineOf, errorText, useNetwork } from "#window/lib";
import { toast } from "#window/ui";
import { useChosenModel } from "./chosen-model.ts";
import { handOver } from "./hand-over.ts";

interface SendFlowOptions {
  /** The open chat; null on the bare stage, and for a chat still to be made. */
  sessionId: string | null;
  run: AgentRunState;
  tray: AttachmentTrayState;
  inject: (text: string) => void;
  openAgent: (sessionId: string) => void;
}

/**
 * Keyed by what `sessionSendBlock` returns; a falsy result means that nothing blocks.
 */
const blocks = {
  loading: "chat.loadingBeforeSend",
  archived: "chat.restoreBeforeSend",
} as const;

/** Sends what the composer holds. What gets nowhere comes back: text into the field, files into the tray. */
export function useSendFlow({ sessionId, run, tray, inject, openAgent }: SendFlowOptions) {
  const { t } = useTranslation(["agent", "ui", "upload"]);
  const { online } = useNetwork();
  const { provider, model, thinkingOptionId, isLocal } = useChosenModel(run);
  const [isSending, setIsSending] = useState(false);
  const block = sessionSendBlock(sessionId, run);
  const sendBlocked = block && t(blocks[block]);

  /** Asked before anything leaves the field; a refusal tells its reason. */
  function canSendNow(): boolean {
    // Files bound for memory pass without a network or a local model, but a blocked chat still
    // refuses them.
    const isStoredHere = tray.mode === "memory" && tray.items.length > 0;
    if (sendBlocked) toast(sendBlocked);
    else if (online || isLocal || isStoredHere) return true;
    else toast(t("ui:network.sendBlocked"), "error");
    return false;
  }

  async function sendToAgent(text: string): Promise<void> {
    const engine = cleanEngineOf(provider, model, thinkingOptionId);
    // Fixed for the whole send: a chat opened during the awaits below doesn't redirect the
    // message.
    const place = { sessionId, running: run.running, engine, openAgent };
    const { items, mode } = tray.take();
    setIsSending(true);

    const { readable, unreadable } = await splitReadable(items);
    if (unreadable.length) {
      const names = unreadable.map(({ name }) => name).join(", ");
      toast(t("upload:upload.unreadable", { names }), "error", 6000);
      // Unreadable files never return to the tray, so their previews end here. Of three files with
      // one unreadable, two go on, and at most two come back.
      releasePreviews(unreadable);
    }
    const sent = { items: readable, mode };
    // A throw becomes false, so that it takes the same way back as a refusal; only the throw
    // raises a toast here.
    const isSent = await handOver(text, sent, place).catch((error: unknown) => {
      toast(errorText(error), "error", 6000);
      return false;
    });
    if (isSent) releasePreviews(readable);
    else {
      // The previews are kept on this path, because the tray shows these files again.
      tray.putBack(sent);
      inject(text);
    }
    setIsSending(false);
  }

  return { isSending, sendBlocked, canSendNow, sendToAgent };
}
