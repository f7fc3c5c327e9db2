import { useTranslation } from "react-i18next";
import {
  agentLabel,
  errorText,
  useAgentModels,
  useAgentPref,
  useAgents,
  useModelPref,
  useModelPrefs,
  useProviders,
} from "#window/lib";
import { useCodingCatalogs } from "../use-default-candidates.ts";
import { vendorGroups, type ActiveModel, type ModelGroup } from "./model-groups.ts";

/** Every group of models that has arrived; a coding agent's catalogue is never waited for. */
export function useModelGroups() {
  const { t } = useTranslation("model");
  const agents = useAgents();
  const own = useAgentModels("kestrilon");
  const catalogs = useCodingCatalogs();
  const { data: providers = [] } = useProviders();

  const local = (agents.data ?? [])
    .filter(({ name }) => name !== "kestrilon")
    .map(({ name, available, error }): ModelGroup => {
      const catalog = catalogs[name];
      return {
        id: name,
        agent: name,
        brand: name,
        name: agentLabel(name),
        source: "local",
        models: catalog?.data?.models ?? [],
        defaultId: catalog?.data?.defaultModelId ?? null,
        unavailable: available ? undefined : (error ?? t("agentSettings.notDetected")),
        loading: catalog?.isLoading ?? false,
        error: catalog?.error ? errorText(catalog.error) : undefined,
      };
    });
  const groups = [...(own.data ? vendorGroups(own.data, providers) : []), ...local];
  return {
    groups,
    isDetecting: agents.isPending || own.isPending,
    error: agents.error ?? own.error,
    isStale: own.data?.defaultModelStale ?? false,
  };
}

export function useActiveModel(groups: readonly ModelGroup[]): ActiveModel {
  const [preferred] = useAgentPref();
  const { data: agents } = useAgents();
  const prefs = useModelPrefs().data?.prefs;
  const agent = preferred ?? agents?.find(({ available }) => available)?.name ?? null;
  const remembered = useModelPref(agent);
  const standardLevel = agent === "kestrilon" ? prefs?.defaultThinkingOptionId : null;
  return {
    agent,
    modelId: remembered.model ?? groups.find((group) => group.agent === agent)?.defaultId ?? null,
    thinkingOptionId: remembered.thinkingOptionId ?? standardLevel ?? null,
  };
}
