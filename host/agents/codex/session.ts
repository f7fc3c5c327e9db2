import { randomUUID } from "node:crypto";
import { asItemId, runsTakenBack, type ApprovalDecision, type ApprovalId } from "#harness";
import { messages } from "#language";
import {
  OpenApprovals,
  refusal,
  settlesWithin,
  SteerTurnEndedError,
  toAttachment,
  userMessageId,
  type AppliesNextTurn,
  type ProviderOpenContext,
  type ProviderSession,
  type ResolvedAttachment,
  type RunRequest,
} from "#sessions";
import { fieldsOf } from "#text";
import {
  codexCompatError,
  spawnAppServer,
  type AppServerClient,
  type Fields,
} from "./app-server.ts";
import { askedBy } from "./approvals.ts";
import type { Installed } from "./child.ts";
import { CODEX_DEFAULT_MODE, codexMode, turnPolicy, type CodexMode } from "./modes.ts";
import { codexText } from "./texts.ts";
import { inputOf, openThread, type Thread } from "./thread.ts";
import { Turn } from "./turn.ts";
import { UsageMeter } from "./usage.ts";

/** How long a turn or a start-up may go on after Stop before the child is ended. */
const INTERRUPT_GRACE_MS = 5000;
/** How long a closing session lets a stopped turn end its commands. */
const WIND_DOWN_MS = 1000;

const REFUSED: ApprovalDecision = { behavior: "deny", scope: "once" };

/** A chat on Codex, bound to one of its threads. The thread outlives the child that serves it. */
export class CodexSession implements ProviderSession {
  readonly #context: ProviderOpenContext;
  readonly #options: Installed;
  readonly #approvals: OpenApprovals;
  /** What calls that aren't over do to files, also those of sub-agents: a request for leave names only the call. */
  readonly #fileChanges = new Map<unknown, unknown>();
  #client: AppServerClient | null = null;
  /** Open in that client, once its start-up is done. */
  #thread: Thread | null = null;
  #threadId: string | null;
  #usage = new UsageMeter();
  #turn: Turn | null = null;
  #lastRun: Promise<void> = Promise.resolve();
  /** Set while a manual compaction runs; called with Codex's record of its turn when that has ended. */
  #endCompaction: ((turn: Fields) => void) | null = null;
  #mode: CodexMode;
  #model: string | null;
  #thinking: string | null;

  constructor(context: ProviderOpenContext, options: Installed) {
    const { header, sink } = context;
    this.#context = context;
    this.#options = options;
    this.#approvals = new OpenApprovals(sink);
    this.#threadId = header.externalRef;
    this.#mode = codexMode(header.modeId) ?? CODEX_DEFAULT_MODE;
    this.#model = header.model;
    this.#thinking = header.thinkingOptionId;
  }

  async run(request: RunRequest): Promise<void> {
    const turn = new Turn(request.runId, this.#context.sink);
    this.#turn = turn;
    const running = (this.#lastRun = this.#carryOut(turn, request));
    const enforceStop = async () => {
      const graceMs = this.#options.interruptGraceMs ?? INTERRUPT_GRACE_MS;
      if (!(await settlesWithin(running, graceMs))) await this.#client?.dispose();
    };
    request.signal.addEventListener("abort", () => void enforceStop(), { signal: turn.signal });
    try {
      await running;
    } catch (error) {
      throw codexCompatError(error) ?? error;
    } finally {
      this.#turn = null;
      turn.end();
    }
  }

  async #carryOut(turn: Turn, request: RunRequest): Promise<void> {
    const { runId, prompt: text, skill, attachments, signal } = request;
    const thread = await this.#ensureThread();
    if (signal.aborted) return;
    const itemId = userMessageId(this.#context.events(), runId);
    const params = {
      input: inputOf(this.#options, { itemId, text, attachments }, skill),
      ...turnPolicy(this.#mode, thread.sandbox),
      model: this.#model ?? undefined,
      effort: this.#thinking ?? undefined,
    };
    const { id, status, error } = await turn.carryOut(thread, params, signal);
    if (runsTakenBack(this.#context.events()).has(runId)) {
      // An old Codex refuses this and keeps the message.
      const params = { threadId: thread.id, beforeTurnId: id };
      await thread.client.request("thread/revert", params).catch(() => {});
    }
    this.#context.sink.emit({ type: "usage", runId, ...this.#usage.usageOf(id) });
    if (status === "failed") throw new Error(error ?? "codex turn failed");
  }

  async steer(text: string, attachments: ResolvedAttachment[]): Promise<void> {
    const turn = this.#turn;
    if (!turn) throw new SteerTurnEndedError(text);
    const itemId = asItemId(randomUUID());
    const said = { runId: turn.runId, itemId, text, attachments: attachments.map(toAttachment) };
    const onReceived = () => void this.#context.sink.emit({ type: "steer", ...said });
    try {
      await turn.steer(inputOf(this.#options, { itemId, text, attachments }), onReceived);
    } catch (error) {
      // Whatever kept the text from this turn, it becomes the next message.
      throw new SteerTurnEndedError(text, error);
    }
  }

  async compact(): Promise<void> {
    if (this.#turn || this.#endCompaction) throw new Error("上一轮还没结束");
    const completion = Promise.withResolvers<Fields>();
    this.#endCompaction = completion.resolve;
    try {
      const { client, id: threadId } = await this.#ensureThread();
      await client.request("thread/compact/start", { threadId });
      // Codex refuses new turns until the compaction's own has ended, a moment after its item.
      const ended = await Promise.race([completion.promise, client.closed]);
      if (ended instanceof Error) throw ended;
      if (ended.status === "failed") throw new Error(messages(codexText).compactFailed);
    } catch (error) {
      throw codexCompatError(error) ?? error;
    } finally {
      this.#endCompaction = null;
    }
  }

  async decide(approvalId: ApprovalId, decision: ApprovalDecision): Promise<void> {
    this.#approvals.decide(approvalId, decision);
  }

  // Every turn carries mode, model and effort at its start.

  async setMode(modeId: string): Promise<AppliesNextTurn> {
    const mode = codexMode(modeId);
    if (!mode) throw refusal("modeNotFound", "codex", modeId);
    this.#mode = mode;
    return { appliesNextTurn: this.#turn !== null };
  }

  async setModel(model: string | null, thinking: string | null): Promise<AppliesNextTurn> {
    this.#model = model;
    this.#thinking = thinking;
    return { appliesNextTurn: this.#turn !== null };
  }

  async resetThread(): Promise<void> {
    this.#threadId = null;
    await this.#client?.dispose();
  }

  async dispose(): Promise<void> {
    await settlesWithin(this.#lastRun, WIND_DOWN_MS);
    await this.#client?.dispose();
  }

  async #ensureThread(): Promise<Thread> {
    if (this.#thread && !this.#thread.client.isClosed) return this.#thread;
    const { header, memory, sink } = this.#context;
    const client = spawnAppServer(this.#options, header.cwd, {
      onNotification: (method, params) => this.#follow(method, params),
      onRequest: (method, params) => this.#answer(method, params),
    });
    this.#client = client;
    this.#usage = new UsageMeter();
    const thread = await openThread(client, this.#options, {
      threadId: this.#threadId,
      cwd: header.cwd,
      mode: this.#mode,
      model: this.#model,
      memoryToken: memory.token,
    }).catch((error: unknown) => {
      void client.dispose();
      throw error;
    });
    if (thread.id !== this.#threadId) sink.setExternalRef(thread.id);
    this.#threadId = thread.id;
    return (this.#thread = thread);
  }

  #follow(method: string, params: Fields): void {
    const { type, id, changes } = fieldsOf(params.item);
    if (type === "fileChange" && method === "item/started") this.#fileChanges.set(id, changes);
    else if (method === "item/completed") this.#fileChanges.delete(id);
    // Sub-agents work in threads of their own.
    if (params.threadId && params.threadId !== this.#threadId) return;
    if (type === "contextCompaction") this.#reportCompaction(method);
    else if (method === "thread/tokenUsage/updated") this.#usage.follow(params);
    else if (this.#turn) this.#turn.follow(method, params);
    else if (method === "turn/completed") this.#endCompaction?.(fieldsOf(params.turn));
  }

  #reportCompaction(method: string): void {
    const { sink } = this.#context;
    const runId = this.#turn?.runId ?? null;
    if (method === "item/started") {
      const trigger = this.#endCompaction ? "manual" : "auto";
      sink.emit({ type: "compaction/started", runId, trigger });
    } else if (method === "item/completed") {
      const unknown = { preTokens: null, postTokens: null, note: null };
      sink.emit({ type: "compaction/completed", runId, ...unknown });
    }
  }

  async #answer(method: string, params: Fields): Promise<Fields> {
    const asked = askedBy(method, params, this.#fileChanges.get(params.itemId));
    if (!asked) return {};
    const turn = this.#turn;
    if (!turn || !asked.card) return asked.answer(REFUSED);
    return asked.answer(await this.#approvals.ask(turn.runId, asked.card, turn.signal));
  }
}
