import type { ModelCatalog, ThinkingOption } from "#harness";
import { i18n, withoutVendor, type ModelPreference } from "#window/lib";

/** What a choice of model and level comes to in a catalogue, which may not have arrived yet. */
export function resolveSelection(
  catalog: ModelCatalog | undefined,
  { model, thinkingOptionId }: ModelPreference,
  preferredLevel: string | null,
) {
  const models = catalog?.models ?? [];
  const active = models.find(({ id }) => id === (model ?? catalog?.defaultModelId));
  const unlisted = model === null ? i18n.t("model:modelChip.defaultModel") : catalog ? model : null;
  const source = active ?? models[0];
  const thinkingOptions = source?.thinkingOptions ?? [];
  const modelDefaultThinking = source?.defaultThinkingOptionId ?? null;
  const level = (wanted: string | null) => thinkingOptions.find(({ id }) => id === wanted);
  const fallbackThinking = level(preferredLevel)?.id ?? modelDefaultThinking;
  return {
    models,
    chipModel: active ? withoutVendor(active.label, active.description) : unlisted,
    thinkingOptions,
    thinkingLabel: level(thinkingOptionId ?? fallbackThinking)?.label ?? null,
    fallbackThinking,
    modelDefaultThinking,
  };
}

/** The level that counts as "off": the lowest, where a model can't stop thinking. */
export const thinkingOffId = (levels: readonly ThinkingOption[]): string | null =>
  (levels.find(({ id }) => id === "off" || id === "none") ?? levels[0])?.id ?? null;

export const thinkingOn = (levels: readonly ThinkingOption[], level: string | null): boolean =>
  levels.length > 0 && level !== thinkingOffId(levels);

interface Levels {
  current: string | null;
  /** What applies when no level is chosen. */
  fallback: string | null;
  modelDefault: string | null;
  /** What was chosen before thinking was switched off. */
  remembered: string | null;
}

/** The level after a press on the toggle; null is the default one. */
export function nextThinking(
  levels: readonly ThinkingOption[],
  { current, fallback, modelDefault, remembered }: Levels,
): string | null {
  const off = thinkingOffId(levels);
  if (thinkingOn(levels, current ?? fallback)) return off;
  const usable = levels.map(({ id }) => id).filter((id) => id !== off);
  const ifUsable = (level: string | null) => usable.find((id) => id === level);
  if (ifUsable(remembered)) return remembered;
  if (fallback !== off) return null;
  return ifUsable(modelDefault) ?? ifUsable("medium") ?? usable[0] ?? null;
}
