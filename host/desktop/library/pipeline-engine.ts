import type { CleanEngine } from "#api";
import type { EngineChoice } from "#engine";
import { createPipelineEngine, type ModelRuntime } from "#models";

/**
 * The engine that reads a record: the one chosen for it, else the default model's. An unusable
 * choice means no model, never another one: the record then waits.
 */
export async function resolvePipelineEngine(
  runtime: Pick<ModelRuntime, "models" | "pipelineEngineConfig">,
  choice: CleanEngine | null,
): Promise<EngineChoice | null> {
  const config = await runtime.pipelineEngineConfig(choice);
  // Coding agents can't read records yet, so a record that asks for one waits.
  if (config?.kind !== "api") return null;
  const { model } = config;
  return {
    engine: createPipelineEngine({ models: runtime.models, model }),
    resolved: {
      provider: "kestrilon",
      model: `${model.provider}/${model.id}`,
      thinkingOptionId: choice?.provider === "kestrilon" ? choice.thinkingOptionId : null,
    },
  };
}
