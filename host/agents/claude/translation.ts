import { randomUUID } from "node:crypto";
import type {
  SDKAssistantMessage,
  SDKMessage,
  SDKPartialAssistantMessage,
  SDKResultMessage,
  SDKUserMessage,
} from "@anthropic-ai/claude-agent-sdk";
import { asCallId, asItemId, type ItemId, type RunId } from "#harness";
import { parseMemoryToolOutput, readsMemory, type SessionSink } from "#sessions";
import { fieldsOf } from "#text";
import { contextWindowOf, failureOf, inputTokensOf } from "./results.ts";
import { SubagentReads } from "./subagent-reads.ts";
import { SubagentTexts } from "./subagent-texts.ts";

const WEB_TOOLS = ["WebSearch", "WebFetch"];

/** Turns Claude Code's messages of one run into the session's events. */
export class Translation {
  readonly #runId: RunId;
  readonly #sink: SessionSink;
  readonly #subagents: SubagentTexts;
  readonly #subagentReads = new SubagentReads();
  /** The names of the tools whose results are still to come, by call id. */
  readonly #calls = new Map<string, string>();
  #streamingItemId: ItemId | null = null;
  #lastCall: { model: string | null; contextTokens: number } | null = null;
  #assistantError: string | undefined;

  constructor(runId: RunId, sink: SessionSink) {
    this.#runId = runId;
    this.#sink = sink;
    this.#subagents = new SubagentTexts(sink);
  }

  add(message: SDKMessage): void {
    if (message.type === "assistant") this.#reply(message);
    else if (message.type === "stream_event" && !message.parent_tool_use_id) this.#piece(message);
    else if (message.type === "user") this.#toolResults(message);
  }

  /** Records what one of Claude Code's turns has used; returns why it failed, or null. */
  result(result: SDKResultMessage, costUsd: number): string | null {
    const lastCall = this.#lastCall;
    this.#sink.emit({
      type: "usage",
      runId: this.#runId,
      inputTokens: inputTokensOf(result.usage),
      outputTokens: result.usage.output_tokens,
      costUsd,
      contextTokens: lastCall?.contextTokens ?? null,
      contextWindow: lastCall && contextWindowOf(result.modelUsage, lastCall.model),
    });
    return failureOf(result, this.#assistantError);
  }

  end(): void {
    this.#subagents.flush();
  }

  #piece({ event }: SDKPartialAssistantMessage): void {
    if (event.type === "message_start") this.#streamingItemId = null;
    if (event.type !== "content_block_delta") return;
    const itemId = (this.#streamingItemId ??= asItemId(randomUUID()));
    const { delta } = event;
    if (delta.type === "text_delta" && delta.text) this.#sink.delta(itemId, "text", delta.text);
    if (delta.type === "thinking_delta" && delta.thinking) {
      this.#sink.delta(itemId, "reasoning", delta.thinking);
    }
  }

  #reply({ message, error, aborted, parent_tool_use_id: parent }: SDKAssistantMessage): void {
    const { content: blocks, usage, model } = message;
    const text = blocks.map((block) => (block.type === "text" ? block.text : "")).join("");
    const calls = blocks.filter((block) => block.type === "tool_use");
    for (const { id, name } of calls) this.#calls.set(id, name);
    if (parent) {
      if (text.trim()) this.#subagents.add(parent, text);
      return;
    }
    if (error) {
      this.#assistantError = error;
      return;
    }
    const contextTokens = inputTokensOf(usage) + usage.output_tokens;
    // Replies that Claude Code writes itself count no tokens and say nothing about the context.
    if (contextTokens > 0) this.#lastCall = { model, contextTokens };

    const runId = this.#runId;
    const thoughts = blocks.flatMap((block) => (block.type === "thinking" ? block.thinking : []));
    const reasoning = thoughts.join("").trim() ? thoughts.join("\n") : null;
    if (text.trim() || reasoning) {
      const itemId = this.#streamingItemId ?? asItemId(randomUUID());
      this.#streamingItemId = null;
      const interrupted = aborted === true;
      this.#sink.emit({ type: "message/assistant", runId, itemId, text, reasoning, interrupted });
    }
    for (const { id, name, input } of calls) {
      this.#sink.emit({ type: "tool/call", ...this.#idsOf(id), name, input });
    }
  }

  #toolResults(said: Omit<SDKUserMessage, "uuid">): void {
    const { message, tool_use_result: whole, parent_tool_use_id: parent } = said;
    const blocks = Array.isArray(message.content) ? message.content : [];
    const results = blocks.filter((block) => block.type === "tool_result");
    for (const { tool_use_id: id, content = null, is_error: isError = false } of results) {
      const name = this.#calls.get(id) ?? "";
      // A detached call has its real result still to come.
      if (fieldsOf(whole).detachedToolCall !== true) this.#calls.delete(id);
      const output = results.length === 1 ? outputOf(name, content, whole) : content;
      if (parent) {
        if (!isError) this.#subagentReads.add(parent, { id, name }, output);
        continue;
      }
      this.#subagents.flush([id]);
      const memoryRefs = this.#subagentReads.take(id);
      this.#sink.emit({ type: "tool/result", ...this.#idsOf(id), isError, output, memoryRefs });
    }
  }

  #idsOf(id: string) {
    return { runId: this.#runId, itemId: asItemId(id), callId: asCallId(id) };
  }
}

/** `content` is what the model was shown of a tool's result, `whole` what the tool returned. */
function outputOf(tool: string, content: unknown, whole: unknown): unknown {
  if (whole === undefined || whole === null) return content;
  if (WEB_TOOLS.includes(tool)) return { content, structuredContent: whole };
  // The model gets a long result as a note that names a file. Citations and read sets need the memories.
  const isCut = readsMemory(tool) && !parseMemoryToolOutput(content);
  const returned = fieldsOf(whole).content ?? whole;
  return isCut && parseMemoryToolOutput(returned) ? returned : content;
}
