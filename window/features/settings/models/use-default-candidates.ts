import type { ModelEntry } from "#harness";
import { useAgentModels, useAgents } from "#window/lib";
import { cliGroup } from "./model-ids.ts";

/** Every model that can be the default: the own agent's first, then those of agents found here. */
export function useDefaultCandidates(): { models: ModelEntry[]; loading: boolean } {
  const agents = useAgents();
  const isFound = (name: string) =>
    agents.data?.some((agent) => agent.name === name && agent.available) ?? false;
  const own = useAgentModels("kestrilon");
  const claude = useAgentModels(isFound("claude") ? "claude" : null);
  const codex = useAgentModels(isFound("codex") ? "codex" : null);
  return {
    models: [
      ...(own.data?.models ?? []),
      ...cliGroup("claude", claude.data),
      ...cliGroup("codex", codex.data),
    ],
    loading: [agents, own, claude, codex].some(({ isLoading }) => isLoading),
  };
}
