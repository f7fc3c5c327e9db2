import { useTranslation } from "react-i18next";
import type { ApprovalDecision, ApprovalId } from "#harness";
import type { AgentRunState } from "#window/features/conversation";
import type { AttachmentTrayState } from "#window/features/workspace";
import { errorText, harness } from "#window/lib";
import { toast } from "#window/ui";

interface ChatActionsOptions {
  sessionId: string | null;
  run: AgentRunState;
  tray: AttachmentTrayState;
  inject: (text: string) => void;
}

const awaited = {
  question: "workspace.awaitQuestion",
  plan: "workspace.awaitPlan",
  tool: "workspace.awaitApproval",
  mode: "workspace.awaitApproval",
  other: "workspace.awaitApproval",
} as const;

const tell = (error: unknown) => toast(errorText(error), "error", 6000);

/** What can be done with the open chat beside sending. */
export function useChatActions({ sessionId, run, tray, inject }: ChatActionsOptions) {
  const { t } = useTranslation("workspace");

  /** Stops the turn. When it had brought nothing yet, its text and files come back. */
  async function abortAgent(): Promise<void> {
    if (!sessionId) return;
    try {
      const { retractedPrompt, retractedAttachments } = await harness.rpc("run/abort", {
        sessionId,
      });
      inject(retractedPrompt ?? "");
      tray.restore(retractedAttachments, sessionId);
    } catch (error) {
      tell(error);
    }
  }

  /** Tells whether the answer was taken. */
  async function decideApproval(approvalId: ApprovalId, decision: ApprovalDecision) {
    if (!sessionId) return false;
    try {
      await harness.rpc("approval/decide", { sessionId, approvalId, decision });
      return true;
    } catch (error) {
      tell(error);
      return false;
    }
  }

  /** An open question covers the tray: files would wait unseen. */
  function addFiles(files: File[]): void {
    const [asked] = run.approvals;
    if (asked) toast(t(awaited[asked.request.kind]));
    else tray.add(files);
  }

  return { abortAgent, decideApproval, addFiles };
}
