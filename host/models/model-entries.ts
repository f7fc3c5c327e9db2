import type { ModelEntry } from "#harness";
import { messages } from "#language";
import { getSupportedThinkingLevels, type Model, type ModelThinkingLevel } from "./client.ts";
import { runtimeText } from "./runtime-texts.ts";

/** A model as the window's menus show it. */
export function modelEntry(model: Model, vendorName: string): ModelEntry {
  const labels = messages(runtimeText).thinking;
  const levels = model.reasoning ? getSupportedThinkingLevels(model) : [];
  return {
    id: `${model.provider}/${model.id}`,
    label: model.name,
    description: vendorName,
    thinkingOptions: levels.map((id) => ({ id, label: labels[id] })),
    defaultThinkingOptionId: defaultThinkingLevel(model),
    contextWindow: model.contextWindow,
  };
}

/** How much a model thinks unless told otherwise; null when it doesn't. */
export function defaultThinkingLevel(model: Model): ModelThinkingLevel | null {
  if (!model.reasoning) return null;
  const levels = getSupportedThinkingLevels(model);
  return (
    levels.find((level) => level === "medium") ?? levels.find((level) => level !== "off") ?? null
  );
}
