import type { AgentInfo, RpcResult } from "#harness";
import type { AgentRunState } from "#window/chats";
import {
  getAgentPref,
  getModelPref,
  queryClient,
  queryKeys,
  type ModelPreference,
} from "#window/lib";

export interface ChosenModel extends ModelPreference {
  /** The agent's name. */
  provider: string | null;
}

/** The agent that a new chat gets: the one chosen last, else the first there is. */
export const newProviderOf = (
  agents: readonly AgentInfo[] | undefined,
  preferred = getAgentPref(),
): string | null => preferred ?? agents?.find(({ available }) => available)?.name ?? null;

/** The agent and model of a loaded chat, else those that a new one would get. */
export function chosenModel(run: AgentRunState): ChosenModel {
  if (run.provider) return run;
  const provider = newProviderOf(queryClient.getQueryData(queryKeys.agents()));
  return {
    provider,
    ...(provider ? getModelPref(provider) : { model: null, thinkingOptionId: null }),
  };
}

const isLoopback = (address: string) =>
  /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/.test(new URL(address).hostname);

/** Whether a model of the program's own agent answers from this computer, internet or not. */
export function isOnThisComputer({ provider, model }: ChosenModel): boolean {
  const choice = queryClient.getQueryData<RpcResult<"prefs/get">>(queryKeys.modelPrefs());
  if (provider !== "kestrilon" || !choice) return false;
  const vendor = (model ?? choice.effectiveDefaultModel)?.split("/", 1)[0];
  const endpoint = choice.prefs.endpoints.find(({ id }) => id === vendor);
  return endpoint !== undefined && isLoopback(endpoint.baseUrl);
}
