import {
  agentLabel,
  i18n,
  useAgentModels,
  useEffectiveDefaultModel,
  withoutVendor,
} from "#window/lib";
import { CODING_AGENTS, providerOf } from "./model-ids.ts";

export type DefaultModel =
  | { status: "loading" | "none" }
  | { status: "unavailable"; id: string }
  | { status: "ok"; id: string; provider: string; model: string };

/** The default model by the names that the user knows. One that is gone is never replaced. */
export function useDefaultModel(): DefaultModel {
  const { data } = useEffectiveDefaultModel();
  const { id, stale: isStale } = data ?? {};
  const prefix = id?.includes("/") ? providerOf(id) : "";
  const agent = CODING_AGENTS.includes(prefix) ? prefix : null;
  const catalog = useAgentModels(id ? (agent ?? "kestrilon") : null);

  // After a failed read the choice is still unknown, which is not the same as having none.
  if (!data) return { status: "loading" };
  if (!id) return { status: "none" };
  if (isStale) return { status: "unavailable", id };
  if (catalog.isLoading) return { status: "loading" };
  const listedAs = agent ? id.slice(agent.length + 1) : id;
  const entry = catalog.data?.models.find((model) => model.id === listedAs);
  if (!entry) return { status: "unavailable", id };
  const provider = agent
    ? i18n.t("model:defaultModel.local", { agent: agentLabel(agent) })
    : (entry.description ?? prefix);
  const name = withoutVendor(entry.label, provider);
  // The two are shown side by side, and a model's own name often begins with its vendor's.
  const model = name.startsWith(`${provider} `) ? name.slice(provider.length + 1) : name;
  return { status: "ok", id, provider, model };
}
