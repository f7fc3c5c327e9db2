import type { ModelEntry } from "#harness";
import { useAgentModels, useAgents } from "#window/lib";
import { cliGroup } from "./model-ids.ts";

/** The coding agents' catalogues by agent; only agents found on this computer are asked. */
export function useCodingCatalogs(): Record<string, ReturnType<typeof useAgentModels>> {
  const { data: agents } = useAgents();
  const ifFound = (name: string) =>
    agents?.some((agent) => agent.name === name && agent.available) ? name : null;
  return { claude: useAgentModels(ifFound("claude")), codex: useAgentModels(ifFound("codex")) };
}

/** Every model that can be the default: the own agent's first, then those of agents found here. */
export function useDefaultCandidates(): {
  models: ModelEntry[];
  loading: boolean;
} {
  const agents = useAgents();
  const own = useAgentModels("kestrilon");
  const catalogs = useCodingCatalogs();
  return {
    models: [
      ...(own.data?.models ?? []),
      ...Object.entries(catalogs).flatMap(([agent, { data }]) => cliGroup(agent, data)),
    ],
    loading: [agents, own, ...Object.values(catalogs)].some(({ isLoading }) => isLoading),
  };
}
