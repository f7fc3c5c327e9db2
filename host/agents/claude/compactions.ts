import type { SDKMessage } from "@anthropic-ai/claude-agent-sdk";
import type { RunId } from "#harness";
import { messages } from "#language";
import type { SessionSink } from "#sessions";
import type { ClaudeProcess } from "./process.ts";
import { failureDetail, isFailed } from "./results.ts";
import { claudeText } from "./texts.ts";

interface Counts {
  preTokens: number | null;
  postTokens: number | null;
}

/** Reports Claude Code's compactions: those that it begins by itself and those that the user asks for. */
export class Compactions {
  readonly #sink: SessionSink;
  #isCompacting = false;
  /** The sizes of the context around the compaction, once Claude Code has told them. */
  #counts: Counts | null = null;
  #manual: { note: string | null; end(failure: Error | null): void } | null = null;

  constructor(sink: SessionSink) {
    this.#sink = sink;
  }

  get isManual(): boolean {
    return this.#manual !== null;
  }

  async compact(process: ClaudeProcess): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<Error | null>();
    this.#manual = { note: null, end: resolve };
    this.#counts = null;
    process.send("/compact");
    const failure = await Promise.race([promise, process.ended]);
    this.#manual = null;
    this.#isCompacting = false;
    if (failure) throw failure;
  }

  follow(message: SDKMessage, runId: RunId | null): void {
    const system = message.type === "system" ? message : null;
    if (system?.subtype === "status" && system.status === "compacting") {
      if (this.#isCompacting) return;
      this.#isCompacting = true;
      this.#counts = null;
      const trigger = this.#manual ? "manual" : "auto";
      this.#sink.emit({ type: "compaction/started", runId, trigger });
      return;
    }
    if (system?.subtype === "compact_boundary") {
      const { pre_tokens: preTokens, post_tokens: postTokens = null } = system.compact_metadata;
      this.#counts = { preTokens, postTokens };
    }
    if (this.#manual) this.#followManual(message);
    else if (!this.#isCompacting) return;
    else if (system?.subtype === "status" && system.compact_result === "failed") {
      this.#complete(runId, system.compact_error || messages(claudeText).compactFailed);
    }
    // The status that ends a compaction comes before the counts, so the end waits for what follows it.
    else if (this.#counts || isModelActivity(message)) this.#complete(runId, null);
  }

  #followManual(message: SDKMessage): void {
    const manual = this.#manual!;
    if (message.type === "assistant" && !message.parent_tool_use_id) {
      const texts = message.message.content.map((block) => ("text" in block ? block.text : ""));
      manual.note = texts.join("").trim() || manual.note;
    } else if (message.type === "result") {
      const failure = isFailed(message)
        ? failureDetail(message) || messages(claudeText).compactFailed
        : null;
      this.#complete(null, this.#counts ? null : (manual.note ?? failure));
      manual.end(failure ? new Error(failure) : null);
    }
  }

  #complete(runId: RunId | null, note: string | null): void {
    this.#isCompacting = false;
    const counts = this.#counts ?? { preTokens: null, postTokens: null };
    this.#sink.emit({ type: "compaction/completed", runId, ...counts, note });
  }
}

const isModelActivity = ({ type }: SDKMessage) =>
  ["stream_event", "assistant", "result"].includes(type);
