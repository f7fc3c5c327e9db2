import { asItemId, type Attachment, type CallId, type RunId, type TurnStopReason } from "#harness";
import { defineMessages, messages } from "#language";
import {
  inputTokensOf,
  type AssistantMessage,
  type AssistantMessageEvent,
  type Context,
  type Model,
  type ModelCallResult,
  type ProviderErrorInfo,
  type Usage,
} from "#models";
import type { SessionSink } from "#sessions";
import { RepeatGuard } from "../runtime/repeat-guard.ts";
import type { ToolRuntime } from "../runtime/tool-runtime.ts";
import { dispatch } from "./dispatch.ts";
import { TurnLog } from "./turn-log.ts";

export interface Run {
  runId: RunId;
  /** Fires when the user stops the run. */
  signal: AbortSignal;
}

/** What one call of the model is given. */
export interface TurnPlan {
  model: Model;
  context: Context;
}

export interface LoopDeps {
  sink: SessionSink;
  tools: Pick<ToolRuntime, "execute" | "concurrency">;
  /** Derives the next turn from the session as it stands. */
  prepare(): Promise<TurnPlan>;
  /** Shortens a context that was too long for the model; false when nothing could be done. */
  onOverflow(): Promise<boolean>;
  stream(plan: TurnPlan, onEvent: (event: AssistantMessageEvent) => void): Promise<ModelCallResult>;
  /** Takes what the user has said since the last time. */
  claimSteers(): { text: string; attachments: Attachment[] }[];
  newId(): string;
  /** A call's id as the log takes it: not empty, and never used before in the session. */
  callIdFor(proposed: string): CallId;
}

const loopText = defineMessages(
  {
    emptyGaveUp: "模型重试后仍未给出有效答复，请稍后重试。",
    cutOffGaveUp: "模型的输出连续多次触到上限而被截断。请把任务拆小一些，或换一个模型。",
  },
  {
    emptyGaveUp: "The model still gave no valid reply after retries. Please try again later.",
    cutOffGaveUp:
      "The model's output was cut off at its limit several times in a row. Ask for less at once, or pick another model.",
  },
);
const EMPTY_REPLY_REMINDER =
  "你上一次的回复只有思考或者什么都没有,既没有正文也没有工具调用。请继续处理用户的请求:直接回答,或者把没做完的做完;不要只输出思考,也不要重复已经做过的工具操作。";
const UNEXECUTED = {
  length: "这条回复触到了输出上限,参数可能被截断;请用完整参数重新调用。",
  deferred: "模型没有完成这条回复。",
};
const MAX_EMPTY_RESPONSE_RETRIES = 10;
/** The number of replies in a row that may be cut off in their tool calls before the run fails. */
const MAX_CUT_OFF_REPLIES = 5;

/** Calls the model and its tools in turns until it has answered. Throws what the user is told of a failure. */
export async function runLoop(run: Run, deps: LoopDeps): Promise<void> {
  const { runId, signal } = run;
  const { sink } = deps;
  const newItemId = () => asItemId(deps.newId());
  const guard = new RepeatGuard();
  let mayCompact = true;
  let cutOffReplies = 0;
  let emptyReplies = 0;
  for (let turnIndex = 0; !signal.aborted; turnIndex++) {
    const plan = await deps.prepare();
    if (signal.aborted) return;
    const outcome = await turn(run, deps, plan, turnIndex, guard);
    // Looked at again: the user may have stopped the run meanwhile.
    if (outcome === "aborted" || signal.aborted) return;
    if (typeof outcome === "object") {
      const compacted = mayCompact && (await deps.onOverflow());
      if (!compacted && !signal.aborted) {
        const { category, message, summary } = outcome.overflow;
        // Where nothing could be shortened, the vendor's words tell what to do: a server's context may be tiny.
        throw new Error(mayCompact ? `“${summary}”` : `${category}: ${message}`);
      }
      mayCompact = false;
      continue;
    }
    mayCompact = true;

    const steers = deps.claimSteers();
    for (const steer of steers) {
      sink.emit({ type: "steer", runId, itemId: newItemId(), ...steer });
    }
    cutOffReplies = outcome === "cut-off" && steers.length === 0 ? cutOffReplies + 1 : 0;
    if (cutOffReplies === MAX_CUT_OFF_REPLIES) throw new Error(messages(loopText).cutOffGaveUp);
    if (outcome === "empty" && steers.length === 0) {
      if (emptyReplies === MAX_EMPTY_RESPONSE_RETRIES) {
        throw new Error(messages(loopText).emptyGaveUp);
      }
      emptyReplies++;
      sink.emit({
        type: "message/system",
        runId,
        itemId: newItemId(),
        reason: "empty-response-retry",
        text: EMPTY_REPLY_REMINDER,
      });
      continue;
    }
    emptyReplies = 0;
    if (outcome === "final" && steers.length === 0) return;
  }
}

type TurnOutcome =
  | "aborted"
  | "empty"
  | "cut-off"
  | "continue"
  | "final"
  | { overflow: ProviderErrorInfo };

/** One call of the model, with the tool calls that it asks for. */
async function turn(
  run: Run,
  deps: LoopDeps,
  plan: TurnPlan,
  turnIndex: number,
  guard: RepeatGuard,
): Promise<TurnOutcome> {
  const { runId, signal } = run;
  const log = new TurnLog({ ...deps, runId, turnIndex });
  const onAbort = () => {
    try {
      log.abort();
    } catch (error) {
      // Thrown from a listener it would end the program.
      console.error("[harness] a stopped turn could not be stored:", error);
    }
  };
  signal.addEventListener("abort", onAbort);
  try {
    const { message, error } = await deps.stream(plan, (event) => log.follow(event));
    if (signal.aborted || message.stopReason === "aborted") {
      log.abort();
      return "aborted";
    }
    if (error) {
      log.fail(message);
      if (error.category === "context_overflow") return { overflow: error };
      throw new Error(error.message);
    }

    const stopReason = normalizeStop(message);
    const calls = log.reply(message);
    emitUsage(deps.sink, runId, message.usage, plan.model.contextWindow);
    if (stopReason === "length" || stopReason === "deferred") {
      for (const call of calls) {
        const output = `工具 ${call.call.name} 没有执行:${UNEXECUTED[stopReason]}`;
        log.settle(call, { output, isError: true }, "failed");
      }
    } else {
      await dispatch(calls, { run, tools: deps.tools, log, guard });
    }
    if (signal.aborted) return "aborted";
    log.close(stopReason);
    if (stopReason === "deferred") {
      throw new Error("模型返回了 deferred(延迟响应),自家 loop 不支持");
    }
    if (calls.length > 0) return stopReason === "length" ? "cut-off" : "continue";
    return message.content.some((part) => part.type === "text" && part.text.trim() !== "")
      ? "final"
      : "empty";
  } finally {
    log.close("error");
    signal.removeEventListener("abort", onAbort);
  }
}

const normalizeStop = ({ stopReason }: AssistantMessage): TurnStopReason =>
  stopReason === "pending" ? "stop" : stopReason;

function emitUsage(sink: SessionSink, runId: RunId, usage: Usage, window: number): void {
  const inputTokens = inputTokensOf(usage);
  sink.emit({
    type: "usage",
    runId,
    inputTokens,
    outputTokens: usage.output,
    costUsd: usage.cost.total,
    cacheReadTokens: usage.cacheRead,
    cacheWriteTokens: usage.cacheWrite,
    reasoningTokens: usage.reasoning ?? null,
    contextTokens: inputTokens + usage.output,
    contextWindow: window > 0 ? window : null,
  });
}
