import {
  ModelOverflowError,
  stripNulls,
  toJsonSchema,
  TransientModelError,
  usageOf,
  type AgentEngine,
  type CallTrace,
  type EngineMessage,
  type EngineUsage,
  type ImageInput,
  type ObjectInput,
} from "#engine";
import { isObject, parseObject } from "#text";
import { callModel, type CallPolicy, type ModelCall } from "./call-model.ts";
import {
  getSupportedThinkingLevels,
  inputTokensOf,
  type AssistantMessage,
  type CallOptions,
  type Context,
  type Model,
} from "./client.ts";
import type { ProviderErrorInfo } from "./provider-errors.ts";
import { isRelayModel, relayTraceHeaders } from "./relay.ts";

export interface EngineOptions {
  models: ModelCall["models"];
  model: Model;
  policy?: Partial<CallPolicy>;
}

const RESULT_TOOL = "emit_result";
const TOOL_ADDENDUM = "最后必须调用工具 emit_result 返回结果,不要在正文里写 JSON。";
const IMAGE_SYSTEM = "你是 Kestrilon 的整理助手,只按要求输出。";
const CANCELLED = "已取消";

/** The vendor refuses a forced tool call for this model, for example because it thinks first. */
class ForceRefused extends Error {}

/** A model as the pipeline's engine: structured results are the arguments of one forced tool call. */
export function createPipelineEngine({ models, model, policy }: EngineOptions): AgentEngine {
  let toolChoice = forcedToolChoice(model.api);

  async function ask(
    context: Context,
    options: CallOptions,
    { signal, trace }: { signal?: AbortSignal; trace?: CallTrace },
  ): Promise<AssistantMessage> {
    if (signal?.aborted) throw new Error(CANCELLED);
    const { message, error } = await callModel({
      models,
      model,
      context,
      options: {
        ...options,
        ...leastThinking(model),
        ...(trace && isRelayModel(model) && { headers: relayTraceHeaders(trace) }),
      },
      signal: signal ?? new AbortController().signal,
      ...(policy && { policy }),
    });
    if (message.stopReason === "aborted") throw new Error(CANCELLED);
    if (error)
      throw options.toolChoice && refusesForce(error) ? new ForceRefused() : failure(error);
    if (message.stopReason === "length") {
      const tokens = message.usage.output;
      throw new ModelOverflowError(
        "output_truncated",
        `输出被截断 (stopReason=length, outputTokens=${tokens})`,
      );
    }
    return message;
  }

  async function askForResult<T>(input: ObjectInput<T>, parameters: object) {
    const { system, messages, maxOutputTokens } = input;
    const tool = { name: RESULT_TOOL, description: "返回最终结构化结果", parameters };
    const systemPrompt = [system, !toolChoice && TOOL_ADDENDUM].filter(Boolean).join("\n\n");
    const context: Context = { messages: userMessages(messages), tools: [tool] };
    if (systemPrompt) context.systemPrompt = systemPrompt;
    return ask(
      context,
      { ...outputLimit(model, maxOutputTokens), ...(toolChoice && { toolChoice }) },
      input,
    );
  }

  return {
    config: { provider: model.provider, model: model.id, vision: model.input.includes("image") },

    async generateObject<T>(input: ObjectInput<T>) {
      const startedAt = Date.now();
      const parameters = toJsonSchema(input.schema);
      const message = await askForResult(input, parameters).catch((error: unknown) => {
        if (!(error instanceof ForceRefused)) throw error;
        toolChoice = null;
        return askForResult(input, parameters);
      });
      // The value that was refused helps the user to judge the model.
      const object = input.schema.parse(withoutQuirks(resultOf(message)), { reportInput: true });
      return { object, usage: usage(message, startedAt) };
    },

    async describeImage(input: ImageInput) {
      if (!model.input.includes("image")) {
        throw new Error(`模型 ${model.id} 不支持看图(vision unsupported)`);
      }
      const startedAt = Date.now();
      const data = Buffer.from(input.image).toString("base64");
      const context: Context = {
        systemPrompt: input.system ?? IMAGE_SYSTEM,
        messages: [
          {
            role: "user",
            content: [
              { type: "image", data, mimeType: input.mediaType },
              { type: "text", text: input.prompt },
            ],
            timestamp: startedAt,
          },
        ],
      };
      const message = await ask(context, outputLimit(model), input);
      return { text: textOf(message), usage: usage(message, startedAt) };
    },
  };
}

/** The wire format's way to make a model call the result tool; null when it has none. */
function forcedToolChoice(api: string): object | null {
  const name = RESULT_TOOL;
  switch (api) {
    case "anthropic-messages":
      return { type: "tool", name };
    case "openai-completions":
      return { type: "function", function: { name } };
    case "openai-responses":
    case "azure-openai-responses":
    case "openai-codex-responses":
      return { type: "function", name };
    default:
      return null;
  }
}

const refusesForce = ({ category, message }: ProviderErrorInfo): boolean =>
  category === "invalid_request" && /tool_choice|thinking/i.test(message);

function failure({ category, message, retryable }: ProviderErrorInfo): Error {
  if (category === "context_overflow") return new ModelOverflowError(category, message);
  return retryable ? new TransientModelError(message) : new Error(message);
}

/** Extraction needs no thinking; a model that cannot do without gets its lowest level. */
function leastThinking(model: Model): CallOptions {
  if (!model.reasoning || model.thinkingLevelMap?.off !== null) return {};
  const reasoning = getSupportedThinkingLevels(model).find((level) => level !== "off");
  return reasoning ? { reasoning } : {};
}

function outputLimit({ maxTokens }: Model, wanted = Infinity): CallOptions {
  const limit = Math.min(wanted, maxTokens > 0 ? maxTokens : Infinity);
  return Number.isFinite(limit) ? { maxTokens: limit } : {};
}

function userMessages(messages: EngineMessage[]): Context["messages"] {
  return messages
    .filter(({ role }) => role !== "system")
    .map(({ role, content }) => ({
      role: "user",
      content: role === "assistant" ? `[assistant]\n${content}` : content,
      timestamp: Date.now(),
    }));
}

/** What the model returned, still to be validated; some write the object into their text instead. */
function resultOf(message: AssistantMessage): unknown {
  for (const part of message.content) {
    if (part.type !== "toolCall" || part.name !== RESULT_TOOL) continue;
    // The client reads cut-off arguments as an empty object, which must not pass for "nothing found".
    if (!part.argumentsError) return part.arguments;
    throw new ModelOverflowError("output_truncated", "结构化输出被截断(工具入参不是完整 JSON)");
  }
  const text = textOf(message);
  const written = parseObject(text.slice(text.indexOf("{"), text.lastIndexOf("}") + 1));
  if (written) return written;
  throw new Error(`模型没有调用 emit_result(stopReason=${message.stopReason})`);
}

/** Many models write null for a field that they leave out, and some a long list as its JSON text. */
function withoutQuirks(result: unknown): unknown {
  if (!isObject(result)) return result;
  const fields = Object.entries(result).map(([name, value]) => {
    const isListText = typeof value === "string" && /^\s*\[\s*[{\]]/.test(value);
    return [name, (isListText && parseObject(`{"list":${value}}`)?.list) || value];
  });
  return stripNulls(Object.fromEntries(fields));
}

const textOf = ({ content }: AssistantMessage): string =>
  content.map((part) => (part.type === "text" ? part.text : "")).join("");

function usage({ usage }: AssistantMessage, startedAt: number): EngineUsage {
  const cost = usage.cost.total > 0 ? usage.cost.total : null;
  return usageOf(inputTokensOf(usage), usage.output, cost, startedAt);
}
