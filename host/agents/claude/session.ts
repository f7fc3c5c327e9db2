import { randomUUID } from "node:crypto";
import type { CanUseTool, SDKMessage } from "@anthropic-ai/claude-agent-sdk";
import { asItemId, runsTakenBack, type ApprovalDecision, type ApprovalId } from "#harness";
import {
  OpenApprovals,
  refusal,
  SteerTurnEndedError,
  toAttachment,
  userMessageId,
  type AppliesNextTurn,
  type CodingAgentOptions,
  type ProviderOpenContext,
  type ProviderSession,
  type ResolvedAttachment,
  type RunRequest,
} from "#sessions";
import { messageOf } from "#text";
import { approvalCard, toPermissionResult } from "./approvals.ts";
import { chatSettings } from "./chat-settings.ts";
import { Compactions } from "./compactions.ts";
import { userContent } from "./content.ts";
import {
  CLAUDE_DEFAULT_MODE,
  claudeMode,
  effortOf,
  modeBeforePlan,
  type ClaudeMode,
} from "./modes.ts";
import { ClaudeProcess } from "./process.ts";
import { CostMeter } from "./results.ts";
import { Turn, type Live } from "./turn.ts";

const LOST_CONVERSATION = "No conversation found with session ID";

/** A chat on Claude Code. One process serves run after run; the next one resumes the conversation. */
export class ClaudeSession implements ProviderSession {
  readonly #context: ProviderOpenContext;
  readonly #options: CodingAgentOptions;
  readonly #approvals: OpenApprovals;
  readonly #compactions: Compactions;
  #live: Live | null = null;
  /** Settles when the process that is being started, if any, has become the live one. */
  #starting: Promise<unknown> = Promise.resolve();
  /** Settles when the processes before the live one have stored their conversation and gone. */
  #retired: Promise<unknown> = Promise.resolve();
  #turn: Turn | null = null;
  /** Claude Code's own id of the conversation. */
  #externalRef: string | null;
  #mode: ClaudeMode;
  #model: string | null;
  #thinking: string | null;
  /** The live process was started with settings that no longer hold. */
  #restartNeeded = false;
  #isDisposed = false;

  constructor(context: ProviderOpenContext, options: CodingAgentOptions) {
    const { header, sink } = context;
    this.#context = context;
    this.#options = options;
    this.#approvals = new OpenApprovals(sink);
    this.#compactions = new Compactions(sink);
    this.#externalRef = header.externalRef;
    this.#mode = claudeMode(header.modeId) ?? CLAUDE_DEFAULT_MODE;
    this.#model = header.model;
    this.#thinking = header.thinkingOptionId;
  }

  async run(request: RunRequest): Promise<void> {
    this.#requireIdle();
    if (request.signal.aborted) return;
    try {
      await this.#runTurn(request);
    } catch (error) {
      if (!this.#externalRef || !messageOf(error).includes(LOST_CONVERSATION)) throw error;
      // Claude Code clears away old conversations: the chat goes on in a new one.
      this.#externalRef = null;
      this.#retire();
      await this.#runTurn(request);
    }
  }

  async #runTurn(request: RunRequest): Promise<void> {
    const { runId, prompt: text, skill, attachments } = request;
    const turn = new Turn(request, this.#context.sink, this.#options.interruptGraceMs);
    this.#turn = turn;
    try {
      const itemId = userMessageId(this.#context.events(), runId);
      const content = await userContent(this.#options, { itemId, text, attachments }, skill);
      const live = await this.#ensureLive();
      try {
        await turn.carryOut(live, content, itemId);
      } finally {
        const isTakenBack = runsTakenBack(this.#context.events()).has(runId);
        if (isTakenBack && itemId) await live.process.takeBack(itemId);
      }
    } finally {
      this.#turn = null;
    }
  }

  async steer(text: string, attachments: ResolvedAttachment[]): Promise<void> {
    const turn = this.#turn;
    const itemId = asItemId(randomUUID());
    const content = await userContent(this.#options, { itemId, text, attachments });
    if (!turn || turn !== this.#turn) throw new SteerTurnEndedError(text);
    const said = { runId: turn.runId, itemId, text, attachments: attachments.map(toAttachment) };
    const onReceived = () => void this.#context.sink.emit({ type: "steer", ...said });
    turn.steering.add({ content, onReceived });
  }

  async compact(): Promise<void> {
    this.#requireIdle();
    await this.#compactions.compact((await this.#ensureLive()).process);
  }

  async decide(approvalId: ApprovalId, decision: ApprovalDecision): Promise<void> {
    this.#approvals.decide(approvalId, decision);
  }

  async setMode(modeId: string): Promise<AppliesNextTurn> {
    const mode = claudeMode(modeId);
    if (!mode) throw refusal("modeNotFound", "claude", modeId);
    await this.#starting;
    await this.#running?.query.setPermissionMode(mode);
    this.#mode = mode;
    return { appliesNextTurn: false };
  }

  async setModel(model: string | null, thinking: string | null): Promise<AppliesNextTurn> {
    await this.#starting;
    if (model !== this.#model) await this.#running?.query.setModel(model ?? undefined);
    // The effort is fixed when a process starts.
    const isFixed = thinking !== this.#thinking && this.#running !== null;
    this.#model = model;
    this.#thinking = thinking;
    if (isFixed) this.#restartSoon();
    return { appliesNextTurn: isFixed && this.#isBusy };
  }

  async resetThread(): Promise<void> {
    this.#externalRef = null;
    this.#restartSoon();
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await this.#starting;
    this.#retire();
    await this.#retired;
  }

  get #isBusy(): boolean {
    return this.#turn !== null || this.#compactions.isManual;
  }

  get #running(): ClaudeProcess | null {
    const process = this.#live?.process;
    return process && !process.signal.aborted ? process : null;
  }

  #requireIdle(): void {
    if (this.#isBusy) throw new Error("上一轮还没结束");
  }

  #restartSoon(): void {
    if (this.#isBusy) this.#restartNeeded = true;
    else this.#retire();
  }

  #retire(): void {
    this.#retired = Promise.all([this.#retired, this.#live?.process.close()]);
    this.#live = null;
    this.#restartNeeded = false;
  }

  #ensureLive(): Promise<Live> {
    if (this.#restartNeeded || !this.#running) this.#retire();
    if (this.#live) return Promise.resolve(this.#live);
    const started = this.#start();
    this.#starting = started.catch(() => {});
    return started;
  }

  async #start(): Promise<Live> {
    await this.#retired;
    if (this.#isDisposed) throw new Error("会话已释放");
    const { header, memory } = this.#context;
    const resume = this.#externalRef;
    const process: ClaudeProcess = await ClaudeProcess.start(
      this.#options,
      {
        ...chatSettings(this.#options, memory.token),
        cwd: header.cwd,
        permissionMode: this.#mode,
        model: this.#model ?? undefined,
        effort: effortOf(this.#thinking),
        resume: resume ?? undefined,
        canUseTool: (tool, input, call) =>
          this.#askApproval(tool, input, {
            ...call,
            signal: AbortSignal.any([call.signal, process.signal]),
          }),
      },
      (message) => {
        // A process that is being replaced may still be talking.
        if (this.#live?.process === process) this.#handle(message);
      },
    );
    this.#live = { process, costs: new CostMeter(this.#context.events(), resume) };
    return this.#live;
  }

  #handle(message: SDKMessage): void {
    if (message.type === "system" && message.subtype === "init") this.#keepRef(message.session_id);
    this.#compactions.follow(message, this.#turn?.runId ?? null);
    this.#turn?.handle(message);
  }

  #keepRef(externalRef: string): void {
    if (!externalRef || externalRef === this.#externalRef) return;
    this.#externalRef = externalRef;
    this.#context.sink.setExternalRef(externalRef);
  }

  readonly #askApproval: CanUseTool = async (tool, input, { signal }) => {
    if (!this.#turn) return { behavior: "deny", message: "没有进行中的 run" };
    const card = approvalCard(tool, input);
    const decision = await this.#approvals.ask(this.#turn.runId, card, signal);
    // Claude Code has to hear of the approval before the mode changes.
    if (card.kind === "plan" && decision.behavior === "allow") {
      setImmediate(() => void this.#leavePlan());
    }
    return toPermissionResult(decision, card, input);
  };

  async #leavePlan(): Promise<void> {
    const { header, sink } = this.#context;
    const mode = modeBeforePlan(this.#context.events(), header.restoredAtSeq);
    try {
      await this.setMode(mode);
      sink.setModeId(mode);
    } catch (error) {
      console.error("[harness] claude 计划批准后切档失败:", error);
    }
  }
}
