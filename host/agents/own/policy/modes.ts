import { defineMessages } from "#language";

/** How far the agent may go without asking, from the narrowest to the widest. */
export const SANDBOX_MODES = ["read-only", "workspace-write", "full-access"] as const;
export type SandboxMode = (typeof SANDBOX_MODES)[number];

export const isSandboxMode = (mode: string): mode is SandboxMode =>
  SANDBOX_MODES.some((known) => known === mode);

export const widerThan = (mode: SandboxMode): SandboxMode[] =>
  SANDBOX_MODES.slice(SANDBOX_MODES.indexOf(mode) + 1);

/** What the user reads. The model reads the Chinese names, whatever the interface's language. */
export const MODE_TEXT = defineMessages(
  { "read-only": "只读", "workspace-write": "工作区", "full-access": "全权" },
  { "read-only": "Read-only", "workspace-write": "Workspace", "full-access": "Full access" },
);
export const MODE_LABELS: Readonly<Record<SandboxMode, string>> = MODE_TEXT.zh;

export const MODE_DESCRIPTIONS = defineMessages(
  {
    "read-only": "只读文件与记忆;不写文件;bash 在只读沙箱(不能写、不联网)",
    "workspace-write": "工作目录与临时目录内可写,别处要审批;bash 在工作区沙箱(可联网)",
    "full-access": "无沙箱、不审批(改记忆仍审批)",
  },
  {
    "read-only":
      "Read files and memories only; no file writes; bash runs in a read-only sandbox (no writes, no network)",
    "workspace-write":
      "Write inside the working and temp directories; elsewhere needs approval; bash runs in a workspace sandbox (network allowed)",
    "full-access": "No sandbox, no approvals (memory edits still need approval)",
  },
);
