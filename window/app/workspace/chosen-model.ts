import type { ModelPrefs } from "#harness";
import { getAgentPref, getModelPref, useAgents, useModelPrefs } from "#window/lib";
import type { AgentRunState } from "#window/features/conversation";

export interface ChosenModel {
  /** The agent's name. */
  provider: string | null;
  /** Null leaves the choice to the agent. */
  model: string | null;
  thinkingOptionId: string | null;
}

const isLoopback = (address: string) =>
  /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/.test(new URL(address).hostname);

/** Whether a model of the program's own agent answers from this computer, internet or not. */
function isOnThisComputer(
  { provider, model }: Pick<ChosenModel, "provider" | "model">,
  defaultModel: string | null,
  endpoints: ModelPrefs["endpoints"],
): boolean {
  if (provider !== "kestrilon") return false;
  const vendor = (model ?? defaultModel)?.split("/", 1)[0];
  const endpoint = endpoints.find(({ id }) => id === vendor);
  return endpoint !== undefined && isLoopback(endpoint.baseUrl);
}

/** The agent and model of the open chat, else those that a new one would get. */
export function useChosenModel(run: AgentRunState) {
  const { data: agents } = useAgents();
  const { data: choice } = useModelPrefs();
  const provider =
    run.provider ?? getAgentPref() ?? agents?.find(({ available }) => available)?.name ?? null;
  const { model, thinkingOptionId } = run.provider || !provider ? run : getModelPref(provider);
  const chosen: ChosenModel = { provider, model, thinkingOptionId };
  const isLocal =
    choice !== undefined &&
    isOnThisComputer(chosen, choice.effectiveDefaultModel, choice.prefs.endpoints);
  return { ...chosen, isLocal };
}
