import type { ApprovalItem, ApprovalKind, ApprovalRequest, RequestedPermissions } from "#harness";
import { i18n } from "#window/lib";
import { revealMarks } from "./reveal-marks.ts";

/** What the agent is told with a denial, whatever the language of the interface. */
export const DENY_MESSAGE = {
  tool: "用户拒绝",
  plan: "用户拒绝了这个计划",
  skip: "用户跳过了提问",
} as const;

/** Questions and plans have words of their own; everything else is an approval. */
const wordingOf = (kind: ApprovalKind) =>
  kind === "question" || kind === "plan" ? kind : "approval";

export const kindLabel = (kind: ApprovalKind) => i18n.t(`model:approval.kindLabel.${kind}`);

export const waitingLabel = (kind: ApprovalKind) =>
  i18n.t(`model:approval.waiting.${wordingOf(kind)}`);

export function titleOf({ kind, title, questions = [] }: ApprovalRequest): string {
  // The title of a request may be the command itself.
  if (kind !== "question") return revealMarks(title);
  if (questions.length < 2) return title;
  return i18n.t("model:approval.titleCount", { title, count: questions.length });
}

export interface Verdict {
  text: string;
  tone: "pending" | "ok" | "no";
}

/** What became of a request. */
export function verdictOf({ status, decision, request }: ApprovalItem): Verdict {
  const { t } = i18n;
  const wording = wordingOf(request.kind);
  if (status === "pending") {
    return { text: t(`model:approval.pending.${wording}`), tone: "pending" };
  }
  if (decision?.behavior !== "allow") {
    const text = t(wording === "question" ? "model:approval.skipped" : "model:approval.denied");
    return { text, tone: "no" };
  }
  const isForSession = decision.scope === "session";
  const allowed = {
    question: () => t("model:approval.answered"),
    plan: () => t("model:approval.implementing"),
    approval: () => t(isForSession ? "model:approval.allowedSession" : "model:approval.allowed"),
  };
  return { text: allowed[wording](), tone: "ok" };
}

/** Why a request was refused or lapsed, as far as anybody said. */
export function decisionNote({ voided, decision }: ApprovalItem): string | undefined {
  if (voided) return i18n.t(`model:approvalNote.voided.${voided}`);
  const own = (["tool", "plan", "skip"] as const).find(
    (key) => DENY_MESSAGE[key] === decision?.message,
  );
  return own ? i18n.t(`model:approvalNote.userDenied.${own}`) : decision?.message;
}

const SANDBOXES = ["read-only", "workspace-write", "full-access"] as const;

/** What a call may do beyond the usual, one warning a line. */
export function permissionLines(permissions: RequestedPermissions | undefined): string[] {
  if (!permissions) return [];
  const { t } = i18n;
  const { sandbox, paths, memoryWrite } = permissions;
  const known = SANDBOXES.find((mode) => mode === sandbox);
  const label = known ? t(`model:approval.sandboxLabel.${known}`) : sandbox;
  return [
    ...(sandbox ? [t("model:approval.sandboxLine", { label })] : []),
    ...paths.map((path) => t("model:approval.outsidePath", { path: revealMarks(path) })),
    ...(memoryWrite ? [t("model:approval.memoryWrite")] : []),
  ];
}
