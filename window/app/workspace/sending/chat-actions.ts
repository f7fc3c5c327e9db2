import type { ApprovalDecision, ApprovalId, FollowupId } from "#harness";
import { appendToDraft, fieldWanted } from "#window/features/composer";
import { harness, HarnessRpcError, i18n, lanes } from "#window/lib";
import { tray } from "#window/records";
import { toast, toastError } from "#window/ui";
import { agentRun } from "../page-state.ts";
import { isChatReady } from "./send-flow.ts";

/** An open question covers the tray: files would wait unseen. */
export function addFiles(files: File[]): void {
  const kind = agentRun.get().approvals[0]?.request.kind;
  if (!kind) {
    tray.add(files);
    fieldWanted.set(true);
  } else if (kind === "question") toast(i18n.t("workspace:workspace.awaitQuestion"));
  else
    toast(
      i18n.t(
        kind === "plan" ? "workspace:workspace.awaitPlan" : "workspace:workspace.awaitApproval",
      ),
    );
}

/** One press on "Steer now" can both save an edit and send its row: the edit has to arrive first. */
const inOrder = lanes(1);

/** What can be done with a chat beside sending, as the composer takes it. */
export const chatActions = (sessionId: string) => ({
  /** Stops the turn. When it had brought nothing yet, its text and files come back. */
  onAbort(): void {
    harness.rpc("run/abort", { sessionId }).then(({ retractedPrompt, retractedAttachments }) => {
      appendToDraft(retractedPrompt ?? "");
      return tray.restore(retractedAttachments, sessionId);
    }, toastError);
  },

  /** Tells whether the answer was taken. */
  onDecide: async (approvalId: ApprovalId, decision: ApprovalDecision): Promise<boolean> =>
    Boolean(
      await harness.rpc("approval/decide", { sessionId, approvalId, decision }).catch(toastError),
    ),

  onQueueEdit(followupId: FollowupId, text: string): void {
    inOrder(() => harness.rpc("run/followup-edit", { sessionId, followupId, text })).catch(
      (error: unknown) => {
        // The message has begun its run meanwhile: the new words must not be lost.
        if (error instanceof HarnessRpcError && error.reason === "followup_not_found")
          appendToDraft(text);
        toastError(error);
      },
    );
  },

  onQueueRemove(followupId: FollowupId): void {
    harness.rpc("run/followup-remove", { sessionId, followupId }).catch(toastError);
  },

  onQueueSteer(followupId: FollowupId): void {
    if (isChatReady())
      inOrder(() => harness.rpc("run/followup-steer", { sessionId, followupId })).catch(toastError);
  },
});
