import { asCallId, asItemId, type EventBodyInput, type RunId } from "#harness";
import type { SessionSink } from "#sessions";
import { fieldsOf, listOf, textOf } from "#text";
import type { Fields } from "./app-server.ts";

const DELTA_FIELDS = new Map<string, "text" | "reasoning">([
  ["item/agentMessage/delta", "text"],
  ["item/reasoning/textDelta", "reasoning"],
  ["item/reasoning/summaryTextDelta", "reasoning"],
]);

const IGNORED = [
  "thread/started",
  "turn/started",
  "turn/completed",
  "item/reasoning/summaryPartAdded",
  "thread/closed",
  "thread/archived",
];

/** Streamed output and changes of state would fill the log, and nothing reads them. */
const TRANSIENT = /(delta|\/updated|\/changed)$/i;

/** Turns one of Codex's notifications into at most one event, or piece of a reply. */
export function translateCodexNotification(
  method: string,
  params: Fields,
  { runId, sink }: { runId: RunId; sink: Pick<SessionSink, "emit" | "delta"> },
): void {
  const field = DELTA_FIELDS.get(method);
  if (field) {
    const [itemId, delta] = [textOf(params.itemId), textOf(params.delta)];
    if (itemId && delta) sink.delta(asItemId(itemId), field, delta);
    return;
  }
  const event = eventOf(runId, method, params);
  if (event) sink.emit(event);
}

function eventOf(runId: RunId, method: string, params: Fields): EventBodyInput | null {
  if (method !== "item/started" && method !== "item/completed") {
    if (IGNORED.includes(method) || TRANSIENT.test(method)) return null;
    return { type: `ext/codex/${method.replaceAll("/", ".")}`, data: params };
  }
  const item = fieldsOf(params.item);
  const id = textOf(item.id);
  if (!id) return null;
  const tool = toolOf(item);
  if (!tool) return method === "item/completed" ? completed(runId, id, item) : null;
  const ids = { runId, itemId: asItemId(id), callId: asCallId(id) };
  if (method === "item/started") {
    return { type: "tool/call", ...ids, name: tool.name, input: tool.input };
  }
  const isError = tool.isError || item.status === "failed" || item.status === "declined";
  return { type: "tool/result", ...ids, output: tool.output, isError };
}

interface ToolView {
  name: string;
  input: unknown;
  output: unknown;
  /** It has failed, whatever its status says. */
  isError?: boolean;
}

/** An item as the call of a tool and its result; null for any other item. */
function toolOf(item: Fields): ToolView | null {
  const { type: name, status } = item;
  switch (name) {
    case "commandExecution": {
      const { command, cwd, aggregatedOutput, exitCode = null } = item;
      const output = { output: aggregatedOutput ?? "", exitCode, status };
      return { name, input: { command, cwd }, output };
    }
    case "fileChange":
      return { name, input: { changes: item.changes }, output: { changes: item.changes, status } };
    case "mcpToolCall":
      return {
        name: `${textOf(item.server) ?? ""}/${textOf(item.tool) ?? ""}`,
        input: item.arguments,
        output: item.error ?? item.result,
        isError: Boolean(item.error),
      };
    case "dynamicToolCall":
      return {
        name: textOf(item.tool) ?? "tool",
        input: item.arguments,
        output: item.contentItems,
        isError: item.success === false,
      };
    case "webSearch":
      return { name, input: { query: item.query ?? null }, output: item };
    default:
      return null;
  }
}

function completed(runId: RunId, id: string, item: Fields): EventBodyInput | null {
  const reply = { type: "message/assistant", runId, itemId: asItemId(id) } as const;
  switch (item.type) {
    case "agentMessage":
      return { ...reply, text: textOf(item.text) ?? "", reasoning: null };
    case "reasoning": {
      const parts = [...listOf(item.summary), ...listOf(item.content)];
      const reasoning = parts.flatMap((part) => textOf(part) ?? []).join("\n");
      return reasoning.trim() ? { ...reply, text: "", reasoning: reasoning.trim() } : null;
    }
    case "userMessage":
      return null;
    default:
      return { type: `ext/codex/item-${textOf(item.type) ?? "unknown"}`, data: item };
  }
}
