import type { CallId, MemoryRefs, RequestedPermissions, RunId, SessionId } from "#harness";
import { fingerprintOf } from "#store";
import { messageOf } from "#text";
import type { FsService } from "../files/fs-service.ts";
import { decidePolicy, type Ask, type Decision, type PolicyInput } from "../policy/call-policy.ts";
import { escalationHint, readEscalation } from "../policy/escalation.ts";
import { isSandboxMode, widerThan, type SandboxMode } from "../policy/modes.ts";
import { NO_SANDBOX, type Sandbox } from "../policy/seatbelt.ts";
import { approvalCard } from "./approval-card.ts";
import { cutOutput } from "./cut-output.ts";
import type { SpillStore } from "./spill-store.ts";
import {
  failure,
  formatArgError,
  type ToolContext,
  type ToolDefinition,
  type ToolResult,
} from "./tool.ts";

export interface ToolRuntimeOptions {
  /** In the order in which the model sees them. */
  tools: readonly ToolDefinition[];
  sessionId: SessionId;
  cwd: string;
  /** Read at every call: a change holds for the next one. */
  mode: () => string;
  fs: FsService;
  /** Without it the rest of a cut output is lost. */
  spill?: SpillStore | null;
  /** Without it whatever needs the user's consent is refused. */
  approvals?: ApprovalChannel | null;
  sandbox?: Sandbox;
  guards?: readonly Guard[];
}

/** May refuse what the policy lets through, by giving a reason. */
export type Guard = (input: PolicyInput, decision: Decision) => string | undefined;

export interface ApprovalChannel {
  /** "unavailable": the channel was closed. Waits as long as the user takes. */
  ask(
    request: ToolApproval,
    context: { runId: RunId; signal: AbortSignal },
  ): Promise<"allowed-once" | "rejected" | "cancelled" | "unavailable">;
}

export interface ToolApproval {
  callId: CallId;
  toolName: string;
  title: string;
  description: string;
  /** The arguments as the model gave them. */
  input: unknown;
  argumentsHash: string;
  requestedPermissions: RequestedPermissions;
  rememberKey?: string | undefined;
}

export interface ToolCallRequest {
  callId: CallId;
  name: string;
  args: unknown;
  /** Why the model's arguments could not even be read. */
  argumentsError?: string | undefined;
}

export interface CallContext {
  runId: RunId;
  /** Fires when the run is stopped. */
  signal: AbortSignal;
  /** Called just before the tool itself starts. */
  started?(start: {
    decision: "allow" | "approved";
    sandboxMode: SandboxMode;
    argumentsHash: string;
  }): void;
}

export interface ToolOutcome {
  output: string;
  isError: boolean;
  /** Only when the output was cut. */
  truncated?: true;
  /** Where the whole output lies; null when it could not be kept. */
  spillPath?: string | null;
  memoryRefs?: MemoryRefs | null;
}

/** The one door to the tools of a session. Whatever goes wrong in a call becomes a text for the model. */
export class ToolRuntime {
  readonly #tools = new Map<string, ToolDefinition>();
  readonly #options: ToolRuntimeOptions;
  readonly #sandbox: Sandbox;

  constructor(options: ToolRuntimeOptions) {
    this.#options = options;
    this.#sandbox = options.sandbox ?? NO_SANDBOX;
    for (const tool of options.tools) {
      if (this.#tools.has(tool.name)) throw new Error(`工具重名:${tool.name}`);
      this.#tools.set(tool.name, tool);
    }
  }

  get names(): string[] {
    return [...this.#tools.keys()];
  }

  /** What the model is told of the tools. */
  get definitions(): Pick<ToolDefinition, "name" | "description" | "parameters">[] {
    return [...this.#tools.values()].map(({ name, description, parameters }) => ({
      name,
      description,
      parameters,
    }));
  }

  get sandboxEnforced(): boolean {
    return this.#sandbox.enforced;
  }

  concurrency(name: string): ToolDefinition["concurrency"] {
    return this.#tools.get(name)?.concurrency ?? "exclusive";
  }

  async execute(call: ToolCallRequest, context: CallContext): Promise<ToolOutcome> {
    const { sessionId, spill } = this.#options;
    const result = await this.#result(call, context);
    const isError = result.isError === true;
    const cut = cutOutput(result, (text) => spill?.save(sessionId, call.callId, text) ?? null);
    return { ...cut, isError, ...(result.memoryRefs && { memoryRefs: result.memoryRefs }) };
  }

  async #result(call: ToolCallRequest, context: CallContext): Promise<ToolResult> {
    const { name } = call;
    const tool = this.#tools.get(name);
    if (!tool) return failure(`工具不存在:${name}。可用的工具:${this.names.join(" / ")}`);
    let args: unknown;
    try {
      if (call.argumentsError) throw new Error(call.argumentsError);
      args = tool.parse(call.args);
    } catch (error) {
      return failure(`参数不合法(${name}):${formatArgError(error)}`);
    }
    const mode = this.#options.mode();
    if (!isSandboxMode(mode)) return failure(`模式档不认识:${mode},工具没有执行`);

    const escalation = readEscalation(args, mode);
    const { sandboxEnforced } = this;
    const { fs } = this.#options;
    const decision = this.#decide({ tool, args, mode, sandboxEnforced, fs, escalation });
    if (decision.kind === "deny") {
      const hint = decision.escalatable ? `\n${escalationHint(widerThan(mode))}` : "";
      return failure(`[已拒绝] ${decision.reason}${hint}`);
    }
    const hash = fingerprintOf(call.args);
    if (decision.kind === "ask") {
      const card = approvalCard(name, decision, escalation);
      const refusal = await this.#ask(call, decision, { ...card, argumentsHash: hash }, context);
      if (refusal) return failure(refusal);
    }
    context.started?.({
      decision: decision.kind === "ask" ? "approved" : "allow",
      sandboxMode: decision.mode,
      argumentsHash: hash,
    });
    return this.#run(tool, args, decision.mode, call.callId, context);
  }

  #decide(input: PolicyInput): Decision {
    const decision = decidePolicy(input);
    if (decision.kind === "deny") return decision;
    for (const guard of this.#options.guards ?? []) {
      const reason = guard(input, decision);
      if (reason !== undefined) return { kind: "deny", reason, escalatable: false };
    }
    return decision;
  }

  /** Why the user's consent is missing; nothing when it was given. */
  async #ask(
    { callId, name: toolName, args: input }: ToolCallRequest,
    { reason, permissions: requestedPermissions, rememberKey }: Ask,
    card: Pick<ToolApproval, "title" | "description" | "argumentsHash">,
    { runId, signal }: CallContext,
  ): Promise<string | undefined> {
    const request = { callId, toolName, input, requestedPermissions, rememberKey, ...card };
    const outcome =
      (await this.#options.approvals?.ask(request, { runId, signal })) ?? "unavailable";
    if (signal.aborted || outcome === "cancelled") return "[已中止] 审批没有完成,操作没有执行";
    if (outcome === "rejected") {
      return `[用户拒绝] 用户拒绝了这次 ${toolName}(${reason})。这次调用到此为止,不要换个方式绕过;需要的话向用户说明原因。`;
    }
    return outcome === "unavailable" ? "[审批不可用] 没有审批通道,操作没有执行" : undefined;
  }

  async #run(
    tool: ToolDefinition,
    args: unknown,
    mode: SandboxMode,
    callId: CallId,
    { runId, signal }: CallContext,
  ): Promise<ToolResult> {
    const { sessionId, cwd, fs } = this.#options;
    const { roots: writableRoots, tmpRoots } = fs;
    const timeout = new AbortController();
    const timer =
      tool.timeoutMs === undefined ? undefined : setTimeout(() => timeout.abort(), tool.timeoutMs);
    const context: ToolContext = {
      sessionId,
      runId,
      callId,
      cwd,
      sandbox: {
        mode,
        enforced: this.sandboxEnforced && mode !== "full-access",
        confine: (argv) => this.#sandbox.confine(argv, { mode, writableRoots, tmpRoots }),
      },
      signal: AbortSignal.any([signal, timeout.signal]),
      fs,
    };
    try {
      return await tool.execute(args, context);
    } catch (error) {
      return failure(
        timeout.signal.aborted
          ? `${tool.name} 超时(${tool.timeoutMs}ms),已中止`
          : `${tool.name} 执行失败:${messageOf(error)}`,
      );
    } finally {
      clearTimeout(timer);
    }
  }
}
