import type { CleanEngine } from "#api";
import type { AgentEngine, EngineChoice } from "#engine";

/** What the model settings say about a choice of engine; null when no key or no such model exists. */
export type EngineConfig<Model> =
  | { kind: "api"; model: Model }
  | { kind: "cli"; agent: "claude" | "codex"; model: string | null; effort: string | null }
  | null;

interface Dependencies<Model> {
  engineConfig: (choice: CleanEngine | null) => Promise<EngineConfig<Model>>;
  apiEngine: (model: Model) => AgentEngine;
  apiRef: (model: Model) => string;
}

/**
 * The engine that reads a record: the one chosen for it, else the default model's. An unusable
 * choice means no model, never another one: the record then waits.
 */
export async function resolvePipelineEngine<Model>(
  { engineConfig, apiEngine, apiRef }: Dependencies<Model>,
  choice: CleanEngine | null,
): Promise<EngineChoice | null> {
  const config = await engineConfig(choice);
  // Coding agents can't read records yet, so a record that asks for one waits.
  if (config?.kind !== "api") return null;
  return {
    engine: apiEngine(config.model),
    resolved: {
      provider: "kestrilon",
      model: apiRef(config.model),
      thinkingOptionId: choice?.provider === "kestrilon" ? choice.thinkingOptionId : null,
    },
  };
}
