import type { ModeInfo } from "#harness";
import { messages } from "#language";
import { fieldsOf } from "#text";
import { codexText } from "./texts.ts";

const CODEX_MODE_LIST = ["read-only", "auto", "full-access"] as const;
export type CodexMode = (typeof CODEX_MODE_LIST)[number];
export const CODEX_DEFAULT_MODE: CodexMode = "auto";

export const codexMode = (id: string): CodexMode | undefined =>
  CODEX_MODE_LIST.find((mode) => mode === id);

export const codexModes = (): ModeInfo[] =>
  CODEX_MODE_LIST.map((id) => ({
    id,
    ...messages(codexText).modes[id],
    ...(id === "full-access" && { tone: "danger" as const }),
  }));

/** A thread and a turn name the same sandbox differently. */
const POLICIES = {
  "read-only": {
    approvalPolicy: "on-request",
    sandbox: "read-only",
    sandboxPolicy: { type: "readOnly", networkAccess: false },
  },
  auto: {
    approvalPolicy: "on-request",
    sandbox: "workspace-write",
    sandboxPolicy: {
      type: "workspaceWrite",
      writableRoots: [],
      networkAccess: false,
      excludeTmpdirEnvVar: false,
      excludeSlashTmp: false,
    },
  },
  "full-access": {
    approvalPolicy: "never",
    sandbox: "danger-full-access",
    sandboxPolicy: { type: "dangerFullAccess" },
  },
};

export function threadPolicy(mode: CodexMode) {
  const { approvalPolicy, sandbox } = POLICIES[mode];
  return { approvalPolicy, sandbox };
}

/** Keeps the thread's own sandbox policy where it fits the mode: it names the folders that the user made writable. */
export function turnPolicy(mode: CodexMode, threadSandbox: unknown) {
  const { approvalPolicy, sandboxPolicy } = POLICIES[mode];
  const fits = fieldsOf(threadSandbox).type === sandboxPolicy.type;
  return { approvalPolicy, sandboxPolicy: fits ? threadSandbox : sandboxPolicy };
}
