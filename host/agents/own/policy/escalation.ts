import { z } from "zod";
import { widerThan, type SandboxMode } from "./modes.ts";

/** After a refusal a model may repeat the call once and ask the user for a wider mode. */
export interface Escalation {
  sandbox: EscalationTarget;
  justification: string;
}

const EscalationTarget = z.enum(["workspace-write", "full-access"]);
type EscalationTarget = z.infer<typeof EscalationTarget>;

/** The fields that writing tools and the shell add to their input. */
export const escalationFields = {
  sandbox_permissions: EscalationTarget.optional().describe(
    "仅当刚才这个调用被沙箱或策略拒绝时才用:申请在更宽的档里重试一次。选够用的最窄一档;需要用户审批,必须同时给 justification",
  ),
  justification: z.string().optional().describe("给用户看的一句话:这个操作为什么需要更宽的权限"),
};

type EscalationInput = z.infer<z.ZodObject<typeof escalationFields>>;

/** The two fields go together. */
export function refineEscalation(
  { sandbox_permissions, justification }: EscalationInput,
  context: z.RefinementCtx,
): void {
  if (sandbox_permissions && !justification?.trim()) {
    context.addIssue({
      code: "custom",
      path: ["justification"],
      message: "带 sandbox_permissions 时必须给一句非空的 justification",
    });
  }
  if (justification !== undefined && !sandbox_permissions) {
    context.addIssue({
      code: "custom",
      path: ["sandbox_permissions"],
      message: "justification 只能和 sandbox_permissions 一起给",
    });
  }
}

/** What checked arguments ask for beyond the session's mode; a tool without the fields never asks. */
export function readEscalation(args: unknown, mode: SandboxMode): Escalation | null {
  const { sandbox_permissions: asked, justification } = (args ?? {}) as Record<string, unknown>;
  const sandbox = EscalationTarget.safeParse(asked).data;
  if (!sandbox || typeof justification !== "string") return null;
  // The user may have chosen a wider mode since the refusal.
  if (!widerThan(mode).includes(sandbox)) return null;
  return { sandbox, justification: justification.trim() };
}

/** Added to a refusal that the model may escalate. */
export const escalationHint = (targets: readonly SandboxMode[]): string =>
  `确有需要可原样重试一次并带上 sandbox_permissions(${targets.join(" / ")},选够用的最窄一档)与 justification 申请升级,由用户审批;别用别的办法绕过。`;
