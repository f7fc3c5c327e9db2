import { defineMessages, messages } from "#language";
import type { Ask } from "../policy/call-policy.ts";
import type { Escalation } from "../policy/escalation.ts";
import { MODE_TEXT } from "../policy/modes.ts";

const approvalText = defineMessages(
  {
    title: (tool: string) => `允许 ${tool}?`,
    escalate: (mode: string, why: string) => `申请在「${mode}」档执行:${why}`,
    reason: {
      memory_write: "要修改你的记忆",
      outside_cwd: "要写工作目录外的文件",
      runs_commands: "要改 Git、Claude Code 或 Codex 的设置，它们可能据此自动运行命令",
      no_sandbox: "本机没有可用的沙箱,这条命令会不受限地执行",
    },
  },
  {
    title: (tool: string) => `Allow ${tool}?`,
    escalate: (mode: string, why: string) => `Requests to run in "${mode}" mode: ${why}`,
    reason: {
      memory_write: "Wants to modify your memories",
      outside_cwd: "Wants to write files outside the working directory",
      runs_commands:
        "Wants to change settings from which Git, Claude Code or Codex may run commands by themselves",
      no_sandbox: "No sandbox available on this machine; this command will run unrestricted",
    },
  },
);

/** What the user reads before deciding. */
export function approvalCard(
  tool: string,
  { askCode, reason, mode }: Ask,
  escalation: Escalation | null,
): { title: string; description: string } {
  const text = messages(approvalText);
  const description = escalation
    ? text.escalate(messages(MODE_TEXT)[mode], escalation.justification)
    : askCode
      ? text.reason[askCode]
      : reason;
  return { title: text.title(tool), description };
}
