import type { ToolItem } from "#harness";
import { isObject, parseObject } from "#text";

export type Fields = Record<string, unknown>;

/** The value when it is a text that says something. */
export const textIn = (value: unknown): string | undefined =>
  typeof value === "string" && value.trim() ? value : undefined;

// Coding agents put the server's name before its tools' names, each in its own way.
const SERVER = /^(?:mcp__kestrilon__|kestrilon\/)/;
export const toolBaseName = (name: string): string => name.replace(SERVER, "");

/** Whether the call has a result to read. */
export const hasResult = ({ status, isError }: ToolItem) => status === "done" && !isError;

function textOf(blocks: unknown[]): string | undefined {
  const texts = blocks.flatMap((block) =>
    isObject(block) && typeof block["text"] === "string" ? [block["text"]] : [],
  );
  return texts.length ? texts.join("\n") : undefined;
}

/** Agents record results as text, as blocks of text or as data; reads any of them. */
function parseToolOutput(output: unknown): { data?: Fields; text?: string } {
  let text: string | undefined;
  if (typeof output === "string") text = output;
  else if (Array.isArray(output)) text = textOf(output);
  else if (!isObject(output)) return {};
  else if (Array.isArray(output["content"])) text = textOf(output["content"]);
  else {
    const { structuredContent } = output;
    return { data: isObject(structuredContent) ? structuredContent : output };
  }
  if (text === undefined) return {};
  const data = parseObject(text);
  return data ? { data, text } : { text };
}

/** Memoises a function of an item. That is safe, since a transcript replaces its items and never changes them. */
export function oncePerItem<Item extends object, Value>(compute: (item: Item) => Value) {
  const known = new WeakMap<Item, Value>();
  return (item: Item): Value => {
    if (!known.has(item)) known.set(item, compute(item));
    return known.get(item) as Value;
  };
}

/** What a call answered; nothing while it runs, and after a failure. */
export const resultOf = oncePerItem((item: ToolItem) =>
  hasResult(item) ? parseToolOutput(item.output) : {},
);

/** What a call gave back, laid out for people: models get it without an indentation, and some in blocks of text. */
export function shownOutput(output: unknown): unknown {
  const { data, text } = parseToolOutput(output);
  return data ?? text ?? output;
}
