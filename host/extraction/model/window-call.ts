import { config } from "#configuration";
import {
  failureForLog,
  overflowKindOf,
  schemaIssuesOf,
  type AgentEngine,
  type OverflowKind,
} from "#engine";
import { messages } from "#language";
import {
  AssetResult,
  AssetResultStrict,
  DictionaryDraft,
  normalizeAssetResult,
} from "#model-results";
import { pipelineMessages } from "#records";
import { messageOf, oneLine, shorten } from "#text";
import { z } from "zod";
import { usablePart } from "./usable-part.ts";

/**
 * What a model is asked for. Strict structured output makes every field mandatory, so those that no
 * model needs to fill are left out.
 */
const ModelAssetResult = AssetResultStrict.omit({ notes: true, consumed: true }).extend({
  dictionary: z.array(DictionaryDraft.required({ referentKind: true })).default([]),
});

/** One window as it is put to the model. */
export type WindowCall = {
  runId: string;
  engine: AgentEngine;
  system: string;
  window: { idx: number; text: string };
  /** Background, each under its own mark; what is the same for the whole run comes first. */
  blocks: readonly string[];
  signal?: AbortSignal | undefined;
};

export type CallOutcome =
  | { ok: true; result: AssetResult }
  | { ok: false; error: string; overflow?: OverflowKind };

/**
 * Asks for a window's result, a second time when the first answer is invalid or empty. Too much text is
 * reported at once: the same call would fail again.
 */
export async function callModel(call: WindowCall): Promise<CallOutcome> {
  const { signal } = call;
  const tries = config.KESTRILON_EXTRACT_RETRY === "0" ? 1 : 2;
  let outcome: CallOutcome = { ok: false, error: "" };
  for (let attempt = 1; attempt <= tries; attempt++) {
    try {
      const result = await ask(call, call.blocks, attempt === tries ? "fields" : "nothing");
      outcome = { ok: true, result };
      if (result.summary.trim()) break;
    } catch (error) {
      if (signal?.aborted) break;
      const failure = failureOf(error);
      outcome = failure;
      if (failure.overflow) break;
      if (schemaIssuesOf(error)) {
        console.warn(
          `${labelOf(call)} 模型输出未通过校验(第 ${attempt} 次):${failureForLog(error)}`,
        );
      }
    }
  }
  if (signal?.aborted) return { ok: false, error: messages(pipelineMessages).extractCancelled };
  return outcome;
}

/** Reads the window once more for what the first result missed; null when the call fails. */
export async function gleanWindow(
  call: WindowCall,
  first: AssetResult,
): Promise<AssetResult | null> {
  try {
    return await ask(call, [...call.blocks, gleaningBlock(first)], "findings");
  } catch (error) {
    if (!call.signal?.aborted) {
      console.warn(`${labelOf(call)} 补漏轮失败,只用第一轮:${failureForLog(error)}`);
    }
    return null;
  }
}

/**
 * `mayLose` tells which invalid parts may be dropped from an answer: single fields in the last attempt, so
 * that one of them doesn't cost all that the model found, and whole findings only where they are extras.
 */
async function ask(
  call: WindowCall,
  blocks: readonly string[],
  mayLose: "nothing" | "fields" | "findings",
): Promise<AssetResult> {
  const { engine, system, window, signal } = call;
  const read = (answer: unknown) => {
    const repaired = normalizeAssetResult(answer);
    const part =
      mayLose === "nothing"
        ? repaired
        : usablePart(ModelAssetResult, repaired, mayLose === "findings");
    if (part !== repaired) {
      const { error } = ModelAssetResult.safeParse(repaired);
      console.warn(`${labelOf(call)} 略去不合格式的部分:${failureForLog(error)}`);
    }
    return part;
  };
  const { object } = await engine.generateObject({
    system,
    messages: [{ role: "user", content: windowMessage(blocks, window.text) }],
    schema: z.preprocess(read, ModelAssetResult),
    maxOutputTokens: config.KESTRILON_EXTRACT_MAX_TOKENS,
    signal,
  });
  return AssetResult.parse(object);
}

/**
 * The background, a line "---" and the text. Only that line may look so: the model takes whatever
 * follows the first one for the text.
 */
export function windowMessage(blocks: readonly string[], text: string): string {
  const background = blocks
    .filter((block) => block.trim())
    .join("\n\n")
    .replace(/^[^\S\n]*-+[^\S\n]*$/gm, "—");
  return background ? `${background}\n\n---\n\n${text}` : text;
}

function gleaningBlock({ assets, memory_events: events, dictionary }: AssetResult): string {
  return [
    "【第一轮已抽出的】",
    assets.length > 0
      ? `资产 ${assets.length} 条:${listed(assets.map(({ name, kind }) => `${name}(${kind})`))}`
      : "资产:没有",
    events.length > 0 && `事件 ${events.length} 条:${listed(events.map(({ title }) => title))}`,
    dictionary.length > 0 && `词典候选:${listed(dictionary.map(({ term }) => term))}`,
    "【补漏】上面是对“---”之后正文的第一轮结果。请把正文重读一遍,只补第一轮漏掉的:正文明确写出、而上面没有列出的知识、认知、实体和事件。已列出的条目如果缺少应有的引文,可以用同一个名字再给一次,系统会按名字合并。需要引用已列出的条目时(例如新事件的参与者),直接写它的名字。不要重复或改写已列出的条目,不要为了凑数而抽取,也不要从背景块里抽取。没有遗漏时,assets、edges、memory_events 和 dictionary 都给空列表。summary 只写“补漏”两个字,tags 留空。",
  ]
    .filter(Boolean)
    .join("\n");
}

const listed = (names: readonly string[]) => oneLine(names.join("、"));

function failureOf(error: unknown): CallOutcome & { ok: false } {
  const reason = schemaErrorSummary(error);
  if (reason) return { ok: false, error: reason };
  const message = messageOf(error);
  const overflow = overflowKindOf(error);
  return {
    ok: false,
    error: `extract generateObject failed: ${message || "unknown error"}`,
    ...(overflow && { overflow }),
  };
}

/** The first place where a model's answer violates the schema, for the user; null for any other failure. */
function schemaErrorSummary(error: unknown): string | null {
  const issue = schemaIssuesOf(error)?.[0];
  if (!issue) return null;
  const { path, message, input } = issue;
  const place = path.reduce<string>(
    (before, step) =>
      typeof step === "number" ? `${before}[${step}]` : `${before}${before && "."}${String(step)}`,
    "",
  );
  const isShown = ["string", "number", "boolean"].includes(typeof input);
  const found = isShown ? ` = ${shorten(String(input), 40)}` : "";
  return messages(pipelineMessages).invalidOutput(place ? place + found : shorten(message, 60));
}

function labelOf({ runId, window }: WindowCall): string {
  return `[extract] run=${runId} window=${window.idx + 1}`;
}
