import type { CleanEngine } from "#api";
import type { EngineChoice } from "#engine";
import { createPipelineEngine, type ModelRuntime, type PipelineEngineConfig } from "#models";
import type { AgentProvider } from "#sessions";

type CodingAgent = Pick<Required<AgentProvider>, "name" | "detect" | "models" | "engine">;

interface EngineSources {
  runtime: Pick<ModelRuntime, "models" | "pipelineEngineConfig">;
  codingAgents: readonly CodingAgent[];
  /** The folder in which coding agents read records. */
  cliCwd: string;
}

/**
 * The engine that reads a record: the one chosen for it, else the default model's. An unusable
 * choice means no model, never another one: the record then waits.
 */
export async function resolvePipelineEngine(
  sources: EngineSources,
  choice: CleanEngine | null,
): Promise<EngineChoice | null> {
  const { runtime } = sources;
  const config = await runtime.pipelineEngineConfig(choice);
  if (!config) return null;
  if (config.kind === "cli") return codingAgentEngine(sources, config);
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

async function codingAgentEngine(
  { codingAgents, cliCwd }: EngineSources,
  config: Extract<PipelineEngineConfig, { kind: "cli" }>,
): Promise<EngineChoice | null> {
  const agent = codingAgents.find(({ name }) => name === config.agent);
  if (!agent || !(await agent.detect()).available) return null;
  const model = config.model ?? (await defaultModelOf(agent));
  if (!model) return null;
  return {
    engine: agent.engine({ model, effort: config.effort, cwd: cliCwd }),
    resolved: { provider: config.agent, model, thinkingOptionId: config.effort },
  };
}

async function defaultModelOf(agent: CodingAgent): Promise<string | undefined> {
  const catalogue = await agent.models().catch(() => null);
  return catalogue?.defaultModelId ?? catalogue?.models[0]?.id;
}
