import type { Options, Query, SDKMessage, SDKUserMessage } from "@anthropic-ai/claude-agent-sdk";
import { messages } from "#language";
import { outsideRequest } from "#requests";
import {
  agentEnv,
  claudeSdkLaunch,
  detectAgent,
  settlesWithin,
  type CodingAgentOptions,
} from "#sessions";
import { AsyncQueue } from "./async-queue.ts";
import { messageOf } from "#text";
import { claudeText } from "./texts.ts";

export type Content = SDKUserMessage["message"]["content"];

/** How long a process may take to exit by itself once its input has ended. */
const CLOSE_GRACE_MS = 3000;
/** How long Claude Code may take to remove a message. */
const TAKE_BACK_MS = 3000;
/** How long a killed process is waited for. */
const KILL_WAIT_MS = 1000;

/** Claude Code ended without naming a failure. */
export class ExitError extends Error {}

/** The options with the path of the user's Claude Code; without one the SDK starts its own copy. */
export async function withExecutable<Given extends CodingAgentOptions>(
  options: Given,
): Promise<Given> {
  if (options.executable) return options;
  return { ...options, executable: (await detectAgent("claude", options)).path ?? undefined };
}

/** One running Claude Code: user messages go in, and its own messages come out in order. */
export class ClaudeProcess {
  readonly query: Query;
  /** Resolves to the reason once no message will come any more. */
  readonly ended: Promise<Error>;
  readonly #input = new AsyncQueue<SDKUserMessage>();
  readonly #abort = new AbortController();
  readonly #end = Promise.withResolvers<Error>();
  readonly #pump: Promise<void>;

  /** `settings.env` is laid over the user's variables. */
  static async start(
    options: CodingAgentOptions,
    settings: Options,
    onMessage: (message: SDKMessage) => void = () => {},
  ): Promise<ClaudeProcess> {
    // The SDK takes a fifth of a second to load, and many users never need it.
    const { query } = await import("@anthropic-ai/claude-agent-sdk");
    const launch = { ...claudeSdkLaunch(options.executable), env: agentEnv(options, settings.env) };
    const begin = (prompt: AsyncIterable<SDKUserMessage>, abortController: AbortController) =>
      query({ prompt, options: { ...settings, ...launch, abortController } });
    // The process outlives the request that starts it, and with it that request's language.
    return outsideRequest(() => new ClaudeProcess(begin, onMessage));
  }

  private constructor(
    begin: (input: AsyncIterable<SDKUserMessage>, abort: AbortController) => Query,
    onMessage: (message: SDKMessage) => void,
  ) {
    this.query = begin(this.#input, this.#abort);
    this.ended = this.#end.promise;
    this.#pump = this.#read(onMessage);
  }

  async #read(onMessage: (message: SDKMessage) => void): Promise<void> {
    try {
      for await (const message of this.query) {
        if (!this.#abort.signal.aborted) onMessage(message);
      }
      this.kill(new ExitError(messages(claudeText).exited));
    } catch (error) {
      // The word "terminated" would be classified as a broken connection.
      const isKilled = messageOf(error).includes("process terminated by signal");
      this.kill(isKilled ? new ExitError(messages(claudeText).exited) : (error as Error));
    }
  }

  /** Fires when the process has ended or is being killed. */
  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  send(content: Content, id: string | null = null): void {
    this.#input.push({
      type: "user",
      uuid: (id ?? undefined) as SDKUserMessage["uuid"],
      message: { role: "user", content },
      parent_tool_use_id: null,
    });
  }

  /** Stops the turn in progress. Messages that wait are dropped: they would start a turn that nobody sees. */
  interrupt(): void {
    // The SDK takes this option, though its type doesn't name it.
    const query = this.query as { interrupt(options: { cancelQueued: true }): Promise<unknown> };
    query.interrupt({ cancelQueued: true }).catch(() => {});
  }

  /** Removes a message that was sent under this id, and all that came after it, from the conversation. */
  async takeBack(id: string): Promise<void> {
    // The SDK has no method for this request of Claude Code; an old one refuses it and keeps the message.
    const query = this.query as unknown as { request(request: object): Promise<unknown> };
    const request = { subtype: "rewind_conversation", target_message_uuid: id };
    const answer = query.request(request).catch(() => {});
    await Promise.race([settlesWithin(answer, TAKE_BACK_MS), this.ended]);
  }

  kill(reason: Error = new Error("已中断")): void {
    this.#end.resolve(reason);
    if (this.#abort.signal.aborted) return;
    this.#input.end();
    this.#abort.abort();
    this.query.close();
  }

  /** Lets the process finish and store its conversation; one that takes too long is killed. */
  async close(): Promise<void> {
    this.#input.end();
    if (await settlesWithin(this.#pump, CLOSE_GRACE_MS)) return;
    this.kill();
    await settlesWithin(this.#pump, KILL_WAIT_MS);
  }
}
