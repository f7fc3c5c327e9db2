import { assertNever, type RequestedPermissions } from "#harness";
import { runsCommands } from "#sessions";
import type { FsService } from "../files/fs-service.ts";
import type { ToolDefinition } from "../runtime/tool.ts";
import type { Escalation } from "./escalation.ts";
import type { SandboxMode } from "./modes.ts";

export interface PolicyInput {
  tool: ToolDefinition;
  /** Checked by the tool. */
  args: unknown;
  mode: SandboxMode;
  sandboxEnforced: boolean;
  fs: Pick<FsService, "resolve" | "display">;
  escalation: Escalation | null;
}

/** `mode` is the one that the call runs in. */
export type Decision =
  | { kind: "allow"; mode: SandboxMode }
  | Ask
  | { kind: "deny"; reason: string; escalatable: boolean };

export interface Ask {
  kind: "ask";
  reason: string;
  askCode?: "memory_write" | "outside_cwd" | "runs_commands" | "no_sandbox";
  mode: SandboxMode;
  permissions: RequestedPermissions;
  /** Under which the user's consent can hold for the rest of the session. */
  rememberKey?: string;
}

/** The only consent that can be remembered: to commands that nothing confines. */
const NO_SANDBOX_SHELL_KEY = "shell:no-sandbox";

/** Whether a call may run now, after the user's consent, or not at all. */
export function decidePolicy(input: PolicyInput): Decision {
  const { tool, mode, sandboxEnforced, escalation } = input;
  if (escalation) return decideEscalation(input, escalation);
  switch (tool.access) {
    case "read":
    case "skill":
    case "memory-read":
    case "memory-append":
      return { kind: "allow", mode };
    case "memory-write":
      return {
        kind: "ask",
        reason: "要修改你的记忆",
        askCode: "memory_write",
        mode,
        permissions: { sandbox: null, paths: [], memoryWrite: true },
      };
    case "write":
      return decideWrite(input);
    case "shell":
      if (mode === "full-access" || sandboxEnforced) return { kind: "allow", mode };
      return {
        ...askFor("full-access", "本机没有可用的沙箱,这条命令会不受限地执行"),
        askCode: "no_sandbox",
        // Consent from a wider mode doesn't count in read-only mode, where the user is asked again.
        rememberKey:
          mode === "read-only" ? `${NO_SANDBOX_SHELL_KEY}:${mode}` : NO_SANDBOX_SHELL_KEY,
      };
    default:
      return assertNever(tool.access, "tool access");
  }
}

function decideWrite(input: PolicyInput): Decision {
  const { mode, fs } = input;
  if (mode === "read-only") {
    return { kind: "deny", reason: "只读档不允许写文件", escalatable: true };
  }
  if (mode === "full-access") return { kind: "allow", mode };
  const outside = outsidePaths(input);
  if (outside.length > 0) {
    return {
      ...askFor("full-access", "要写工作目录外的文件", outside),
      askCode: "outside_cwd",
    };
  }
  const names = targets(input).flatMap(({ path }) => fs.display(path).split(/[\\/]/));
  if (!names.some(runsCommands)) {
    return { kind: "allow", mode };
  }
  return {
    kind: "ask",
    reason: "要改会让其他程序自动运行命令的文件",
    askCode: "runs_commands",
    mode,
    permissions: { sandbox: null, paths: [], memoryWrite: false },
  };
}

function decideEscalation(input: PolicyInput, { sandbox, justification }: Escalation): Decision {
  const { tool, sandboxEnforced } = input;
  if (tool.access !== "write" && tool.access !== "shell") {
    return deny(`${tool.name} 不支持 sandbox_permissions`);
  }
  // Without a sandbox nothing can hold a command to a narrower mode.
  if (tool.access === "shell") {
    return askFor(sandboxEnforced ? sandbox : "full-access", justification);
  }
  const outside = outsidePaths(input);
  if (sandbox === "workspace-write" && outside.length > 0) {
    const paths = outside.join("、");
    return deny(`workspace-write 档也写不了工作目录外的路径(${paths});要写它们请申请 full-access`);
  }
  return askFor(sandbox, justification, outside);
}

const deny = (reason: string): Decision => ({ kind: "deny", reason, escalatable: false });

const askFor = (mode: SandboxMode, reason: string, paths: string[] = []): Ask => ({
  kind: "ask",
  reason,
  mode,
  permissions: { sandbox: mode, paths, memoryWrite: false },
});

const targets = ({ tool, args, fs }: PolicyInput) =>
  (tool.paths?.(args) ?? []).map((path) => fs.resolve(path));

/** The real paths outside the workspace that the call would write, each once. */
function outsidePaths(input: PolicyInput): string[] {
  const outside = targets(input).filter(({ inWorkspace }) => !inWorkspace);
  return [...new Set(outside.map(({ path }) => path))];
}
